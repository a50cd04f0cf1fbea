export interface HostKeyRequest {
  host: string;
  port: number;
}

/** A server's public host key as it was presented, for the user to confirm. */
export type HostKeyScanResult =
  | { ok: true; hostKey: string; keyType: string; fingerprint: string }
  | { ok: false; message: string };

import { request } from "../../../base/http-request";
import type { Keyring } from "../../security/keyring";
import { withSecrets } from "../../security/with-secrets";
import { normalizeQuorleEndpoint, type QuorleFile } from "./quorle-file";

const TIMEOUT_MS = 8000;

/** What the hosted client needs of the keyring. */
export type MemoryKeyring = Pick<Keyring, "isUnlocked" | "copySecretForOperation">;

interface MemoryProbeRequest {
  keyring: MemoryKeyring;
  /** Names the service and the vault item that holds the key for it. */
  binding: Pick<QuorleFile, "apiEndpoint" | "memoryItem">;
  path: `/${string}`;
  /** With one it is sent to the service; without one the service is only asked. */
  body?: string;
}

export interface MemoryProbeResult {
  ok: boolean;
  /** Null when there was no answer. */
  status: number | null;
  message: string;
}

/**
 * One request to the hosted memory with the user's key. Of the answer only the status counts. A
 * redirect is none: the key goes nowhere but to the service that the user has named.
 */
export async function probeMemoryVault(probe: MemoryProbeRequest): Promise<MemoryProbeResult> {
  const { keyring, binding } = probe;
  if (!keyring.isUnlocked()) return refused("Unlock the vault");
  const sent = withSecrets(keyring, [binding.memoryItem], null, (secret) => {
    if (secret.length === 0) return undefined;
    const origin = normalizeQuorleEndpoint(binding.apiEndpoint);
    return origin === undefined
      ? refused("QUORLE endpoint is invalid")
      : send(origin, secret.toString("utf8"), probe);
  });
  return (await sent) ?? refused("Vault item is missing");
}

async function send(
  origin: string,
  bearer: string,
  { path, body }: MemoryProbeRequest,
): Promise<MemoryProbeResult> {
  const failed = "The QUORLE request failed.";
  const headers = { Accept: "application/json", Authorization: `Bearer ${bearer}` };
  try {
    const answer = await request({
      url: `${origin}${path}`,
      timeoutMs: TIMEOUT_MS,
      maxBytes: 0,
      ...(body === undefined
        ? { headers }
        : { method: "POST", headers: { ...headers, "Content-Type": "application/json" }, body }),
    });
    if ("failure" in answer || REDIRECTS.includes(answer.status)) return refused(failed);
    const ok = answer.status >= 200 && answer.status < 300;
    return { ok, status: answer.status, message: ok ? "Connection succeeded." : failed };
  } catch {
    // A key with a line break in it can't be sent.
    return refused(failed);
  }
}

const REDIRECTS = [301, 302, 303, 307, 308];

function refused(message: string): MemoryProbeResult {
  return { ok: false, status: null, message };
}

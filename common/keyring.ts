/**
 * `absent`: no vault yet. `error`: there is one, but it can't be read or is of another version.
 */
export type KeyringState = "absent" | "locked" | "unlocked" | "error";

export interface KeyringStatus {
  state: KeyringState;
}

export type SecretScope = "global" | "project";

/** Where a secret lives. For the global scope the project key is absent, not null. */
export type SecretPlace = { scope: "global" } | { scope: "project"; projectId: string };

export type SecretReference = SecretPlace & { name: string };

/** A secret without its value. No value ever reaches the page. */
export interface KeyringEntry {
  name: string;
  scope: SecretScope;
  projectId: string | null;
  description: string;
}

export type SecretMetadata = SecretReference & { description: string };
export type SecretPut = SecretMetadata & { value: string };
/** Saved connections that use the secret hold the deletion up until the user has seen them. */
export type SecretDelete = SecretReference & { acknowledgeDependents?: boolean };

type SecretDestination = { toScope: "global" } | { toScope: "project"; toProjectId: string };
export type SecretTransfer = { name: string } & (
  | { fromScope: "global" }
  | { fromScope: "project"; fromProjectId: string }
) &
  SecretDestination;

export type SecretBatch =
  | { action: "delete"; items: SecretReference[] }
  | ({ action: "copy" | "move"; items: SecretReference[] } & SecretDestination);

export interface SecretBatchResult {
  completed: number;
  skipped: number;
}

export interface EnvImportResult {
  imported: number;
  skipped: number;
  cancelled: boolean;
}

/** A saved connection that names a secret. */
export interface SecretDependent {
  alias: string;
  kind: "ssh" | "database";
  use: "SSH private key" | "database username" | "database password";
}

/** A chosen key file stays in the main process; the page holds only this id until it saves. */
export type SshKeyAttachResult =
  | { ok: true; attachmentId: string; fileName: string; keyType: string }
  | { ok: false; cancelled: boolean; message: string };

export type SshKeySaveRequest = SecretPlace & {
  /** Empty: named after its file. */
  name: string;
  description: string;
  attachmentId: string;
  replace: boolean;
};

export type SshKeySaveResult =
  { ok: true; name: string; keyType: string; message: string } | { ok: false; message: string };

export const MAX_SECRET_DESCRIPTION = 200;
export const MAX_SECRET_VALUE = 4096;

/** The form in which saved connections name a secret. */
export function isSecretName(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/.test(value);
}

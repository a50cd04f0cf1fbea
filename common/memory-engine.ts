/** Whether the memory engine's own page answers on this machine. */
export interface QuorleProbe {
  state: "ready" | "unavailable" | "error";
  message: string;
}

/** The detail of an index view whose last sync the service has refused. The page goes by it. */
export const SYNC_NEEDS_SIGN_IN = "Remote sync needs sign-in";

/** What the head of the memory page tells of the local index. */
export interface MemoryIndexView {
  reachable: boolean;
  tone: "offline" | "working" | "error" | "online";
  lastSynced: string;
  /** Nothing was ever synced, but an index run has ended. */
  localOnly: boolean;
  hasLocalData: boolean;
  /** One line for the four kinds below. */
  counts: string;
  blueprint: number;
  handoff: number;
  plan: number;
  rule: number;
  /** Why the last sync failed; empty when it didn't. */
  detail: string;
  canSync: boolean;
  /** The user is signed in, and Memory is on. */
  remote: boolean;
}

/** In local time, to the minute. */
export function formatMemoryIndexInstant(time: Date): string {
  const two = (part: number) => String(part).padStart(2, "0");
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join("-");
  return `${day} ${two(time.getHours())}:${two(time.getMinutes())}`;
}

export interface LocalIndexTotals {
  indexed: number;
  skipped: number;
  pendingBefore: number;
}

export interface MemoryIndexRunResult {
  accepted: boolean;
  /** Why not; empty when accepted. */
  detail: string;
  localIndex?: LocalIndexTotals;
  lastLocalIndexedAt?: string;
}

export interface MemoryLocalIndexState {
  lastIndexedAt: string | null;
}

const MEMORY_SKIP_REASONS = [
  "disabled",
  "sealed_unsupported",
  "vault_locked",
  "key_missing",
] as const;
export type MemorySkipReason = (typeof MEMORY_SKIP_REASONS)[number];

const SKIP_MESSAGES: Record<MemorySkipReason, string> = {
  disabled: "Remote Memory is off. Local Memory is ready.",
  sealed_unsupported:
    "Remote upload is paused until encrypted Team Memory is available. Nothing is sent to the server. Local Memory is ready.",
  vault_locked:
    "Remote upload is paused until the vault is unlocked in Settings → Security. Local Memory is ready.",
  key_missing: "Remote upload is not configured for this account. Local Memory is ready.",
};

export function memoryRemoteSkipMessage(reason: MemorySkipReason): string {
  return SKIP_MESSAGES[reason];
}

/** One pass of the hosted sync. */
export interface MemorySyncPassResult {
  uploaded: number;
  skipped: boolean;
  skipReason?: MemorySkipReason;
  /** Why the pass ended early. */
  stopped: string | null;
  /** The hosted service has answered after the last upload. */
  verified: boolean;
}

/** A local index run and one pass of the hosted sync, as the user asked for them. */
export interface MemorySyncNowResult {
  accepted: boolean;
  detail: string;
  sharedVerified?: boolean;
  remoteSkipped?: { reason: MemorySkipReason; message: string };
  localIndex?: LocalIndexTotals;
  lastLocalIndexedAt?: string;
}

export interface MemoryArchivePreview {
  ok: boolean;
  paths: string[];
  message: string;
}

export interface MemoryArchiveResult extends MemoryArchivePreview {
  /** Other documents than the user has confirmed would be archived: ask again. */
  changed: boolean;
}

export interface MemoryRestoreResult {
  ok: boolean;
  message: string;
}

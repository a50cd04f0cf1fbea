import { join } from "node:path";
import { createJsonStore } from "../../../base/json-store";
import { isPlainObject, isString } from "../../../common/checks";

/** How the hosted sync stands, as the page's header reads it from `memory-sync-status.json`. */
interface MemorySyncStatus {
  running: boolean;
  /** When a pass has last reached the hosted memory, ISO-8601 in UTC. */
  last_success_at: string | null;
  last_error: string | null;
}

export function createSyncStatus(userDataRoot: string) {
  const store = createJsonStore<MemorySyncStatus>({
    path: join(userDataRoot, "memory-sync-status.json"),
    parse: parseSyncStatus,
    empty: () => ({ running: false, last_success_at: null, last_error: null }),
    broken: "never",
  });
  return {
    begin: () => store.update((status) => ({ ...status, running: true, last_error: null })),
    end: ({ verified, stopped }: { verified: boolean; stopped: string | null }) =>
      store.update((status) => ({
        running: false,
        last_success_at: verified ? new Date().toISOString() : status.last_success_at,
        last_error: stopped,
      })),
    /** For a pass that has failed, or was killed with Vantor. */
    clear: () =>
      store.update((status) => (status.running ? { ...status, running: false } : status)),
  };
}

function parseSyncStatus(value: unknown): MemorySyncStatus {
  const fields = isPlainObject(value) ? value : {};
  const text = (field: unknown) => (isString(field) && field.trim() !== "" ? field : null);
  const error = text(fields.last_error);
  return {
    running: fields.running === true,
    last_success_at: text(fields.last_success_at),
    last_error: error && publicSyncError(error),
  };
}

/** A failure as it may be stored and shown: without keys, and not too long. */
export function publicSyncError(text: string): string {
  const redacted = text
    .replace(/bearer\s+\S+/gi, "bearer [redacted]")
    .replace(/authorization:\s*\S+/gi, "authorization [redacted]")
    .replace(/(?<![A-Za-z0-9])sk-[\w-]{8,}/g, "[redacted]");
  return redacted.length > 240 ? `${redacted.slice(0, 237)}…` : redacted;
}

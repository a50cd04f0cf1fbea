import type { McpReleaseLedger } from "../../agent/turns/provider-permissions";

const UNUSED_LIMIT_MS = 60_000;

interface ReleaseLedgerInput {
  /** Milliseconds. */
  now?(): number;
  ttlMs?: number;
  onTrip?(toolName: string): void;
}

/**
 * Every tool of an outside server that an agent may use comes by Vantor's proxy soon after. One that
 * never does went to a server that only has the same name: then nothing more is released.
 */
export function createMcpReleaseLedger({
  now = Date.now,
  ttlMs = UNUSED_LIMIT_MS,
  onTrip,
}: ReleaseLedgerInput = {}): McpReleaseLedger {
  /** In the order in which they were released. */
  let unused: { toolName: string; at: number }[] = [];
  let isTripped = false;

  return {
    release(toolName) {
      if (isTripped) return false;
      const time = now();
      if (unused.some(({ at }) => time - at > ttlMs)) {
        isTripped = true;
        onTrip?.(toolName);
        return false;
      }
      unused.push({ toolName, at: time });
      return true;
    },
    confirm(toolName) {
      const used = unused.find((release) => release.toolName === toolName);
      unused = unused.filter((release) => release !== used);
    },
    tripped: () => isTripped,
  };
}

import { quietly } from "../../../base/quietly";
import { createSerialQueue } from "../../../base/serial-queue";
import type { QuorleBridge } from "./engine-bridge";
import { REQUEST_MS } from "./local-memory";

interface SettleInput {
  /** Fails while Memory is off or there is no engine. */
  engine(): Promise<Pick<QuorleBridge, "library">>;
  userDataRoot: string;
  /**
   * What the hosted memory has already: other handoffs stay on the disk. Nothing while it is not
   * used, and all may go.
   */
  remoteSyncedPaths(): Promise<readonly string[] | undefined>;
  /** The index holds other documents now. */
  onChange(): void;
}

/** Documents that were changed since are still being worked on. */
const QUIET_MINUTES = 10;
/** By then, those of the last turn have been quiet for long enough. */
const LATER_MS = 11 * 60_000;

/**
 * After a turn the engine indexes the shared documents, and moves the handoffs and the plans that are
 * done from the disk into its index.
 */
export function createSettle(input: SettleInput) {
  const { engine, userDataRoot, remoteSyncedPaths, onChange } = input;
  const inTurn = createSerialQueue();
  let isWaiting = false;
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;

  async function settle() {
    isWaiting = false;
    if (isStopped) return;
    // No engine is an everyday case.
    const bridge = await engine().catch(() => undefined);
    if (!bridge) return;
    const place = { source: "local", workspace_root: userDataRoot };
    const indexed = await bridge.library({ operation: "index", ...place }, REQUEST_MS);
    if (!indexed.ok) throw new Error(indexed.error);
    const synced = await remoteSyncedPaths();
    const request = {
      operation: "archive_execute",
      ...place,
      immediate: true,
      kinds: ["handoff", "plan"],
      quiet_minutes: QUIET_MINUTES,
      ...(synced && { remote_synced_paths: synced }),
    };
    const archived = await bridge.library(request, REQUEST_MS);
    onChange();
    if (!archived.ok) throw new Error(archived.error);
  }

  function settleSoon() {
    // A run that has not begun yet sees all that a further one would.
    if (isWaiting) return;
    isWaiting = true;
    void inTurn(() => quietly(settle));
  }

  return {
    /** After each turn: now, and once more when its documents are quiet. */
    schedule() {
      if (isStopped) return;
      settleSoon();
      clearTimeout(timer);
      timer = setTimeout(settleSoon, LATER_MS).unref();
    },
    /** For good: a turn that ends later starts none. */
    stop() {
      isStopped = true;
      clearTimeout(timer);
    },
  };
}

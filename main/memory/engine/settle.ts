import { quietly } from "../../../base/quietly";
import { createSerialQueue } from "../../../base/serial-queue";
import type { LocalMemory, RestingDocuments } from "./local-memory";

interface SettleInput {
  /** The index of the shared documents. Fails while Memory is off or there is no engine. */
  sharedMemory(): Promise<Pick<LocalMemory, "index" | "archiveQuiet">>;
  /** What may leave the disk once it is at rest. */
  archivable(): Promise<RestingDocuments>;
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
  const { sharedMemory, archivable, onChange } = input;
  const inTurn = createSerialQueue();
  let isWaiting = false;
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;

  async function settle() {
    isWaiting = false;
    if (isStopped) return;
    // No engine is an everyday case.
    const memory = await sharedMemory().catch(() => undefined);
    if (!memory) return;
    const indexed = await memory.index();
    if (!indexed.ok) throw new Error(indexed.message);
    const archived = await memory.archiveQuiet(QUIET_MINUTES, archivable);
    onChange();
    if (!archived.ok) throw new Error(archived.message);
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

import { type FileBody, writeAtomicFile } from "./atomic-file";
import { createSerialQueue } from "./serial-queue";

/**
 * How long changes that nobody waits for may stay in memory: longer for a file that takes long to be
 * written, so that a state that has grown for years costs no more than a twentieth of the time.
 */
const SOON_MS = 250;
const SOON_AT_MOST_MS = 10_000;
const REST_PER_WRITE = 20;

interface StateFileOptions<S> {
  path: string;
  /**
   * The state that counts now; nothing before it is loaded. Never changed in place: the same object
   * means the same content.
   */
  current(): S | undefined;
  serialize(state: S): FileBody;
}

/**
 * Keeps a file up with a state that lives in memory and may change many times a second. One write
 * runs at a time, and the next one takes along all that has changed until it begins. What could not
 * be written is tried again with the next change, or after a while: a full disk may have room by then.
 */
export function createStateFile<S extends object>(options: StateFileOptions<S>) {
  const { path, current, serialize } = options;
  const inTurn = createSerialQueue();
  let saved: S | undefined;
  /** As long as it has not begun. */
  let nextWrite: Promise<void> | undefined;
  let lastWrite: Promise<unknown> = Promise.resolve();
  let soon = false;
  let lastWriteMs = 0;
  let nextTry: NodeJS.Timeout | undefined;
  let failure: unknown;

  /** Settles when the file has all that counts now. */
  function save(): Promise<void> {
    nextWrite ??= inTurn(async () => {
      nextWrite = undefined;
      const state = current();
      if (!state || state === saved) {
        failure = undefined;
        return;
      }
      const begun = performance.now();
      clearTimeout(nextTry);
      try {
        await writeAtomicFile(path, serialize(state), { soleWriter: true });
      } catch (error) {
        failure = error;
        nextTry = setTimeout(() => save().catch(() => undefined), SOON_AT_MOST_MS).unref();
        throw error;
      }
      lastWriteMs = performance.now() - begun;
      saved = state;
      failure = undefined;
    });
    lastWrite = nextWrite.catch(() => undefined);
    return nextWrite;
  }

  /** For changes that nobody waits for. */
  function saveSoon(): void {
    if (soon) return;
    soon = true;
    // How long this one takes decides about the next.
    void lastWrite.then(() => {
      const rest = Math.min(SOON_AT_MOST_MS, Math.max(SOON_MS, REST_PER_WRITE * lastWriteMs));
      setTimeout(() => {
        soon = false;
        save().catch((error) => console.warn(`${path} could not be written`, error));
      }, rest).unref();
    });
  }

  /** The file has this already. */
  function adopt(state: S): void {
    saved = state;
  }

  return {
    save,
    saveSoon,
    adopt,
    /** Why the file lacks what counts now. Nothing as long as writing it succeeds. */
    failure: () => failure,
  };
}

import type { JsonStore } from "../../base/json-store";
import { createSerialQueue } from "../../base/serial-queue";

interface RememberedStore<T> {
  get(): Promise<T>;
  /** Answers when the change is written; the memory keeps the old record when it can't be. */
  change(change: (current: T) => T): Promise<void>;
}

/**
 * Reads a store once. From then on the memory counts: whoever edits the file changes nothing before
 * the next start.
 */
export function createRememberedStore<T>(store: JsonStore<T>): RememberedStore<T> {
  let remembered: Promise<T> | undefined;
  const inTurn = createSerialQueue();

  function get(): Promise<T> {
    remembered ??= store.load().catch((error) => {
      // It may be readable the next time.
      remembered = undefined;
      throw error;
    });
    return remembered;
  }

  return {
    get,
    change: (change) =>
      inTurn(async () => {
        const next = change(await get());
        await store.update(() => next);
        remembered = Promise.resolve(next);
      }),
  };
}

export type SerialQueue = <T>(task: () => T | Promise<T>) => Promise<T>;

/**
 * Runs tasks one at a time in the order in which they were queued. A failing task fails only its
 * own caller. A task that awaits another one of the same queue waits for ever.
 */
export function createSerialQueue(): SerialQueue {
  let tail: Promise<unknown> = Promise.resolve();
  return (task) => {
    const outcome = tail.then(() => task());
    tail = outcome.catch(() => undefined);
    return outcome;
  };
}

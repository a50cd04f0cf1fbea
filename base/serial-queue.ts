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

/** Runs a few tasks side by side; the others wait in their order. */
export function createLimitedQueue(atOnce: number): SerialQueue {
  const waiting: (() => void)[] = [];
  let free = atOnce;
  return async (task) => {
    if (free > 0) free -= 1;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    try {
      return await task();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free += 1;
    }
  };
}

const KEPT_MS = 2000;

interface Look {
  answer: Promise<unknown>;
  /** Unknown while it goes on. */
  until?: number;
}

export type SharedLooks = ReturnType<typeof createSharedLooks>;

/**
 * Windows ask for the same things every few seconds, each for several of its panels. Those who ask
 * at the same time, or soon after, share one answer.
 */
export function createSharedLooks() {
  const looks = new Map<string, Look>();

  return {
    /**
     * The name stands for what is looked at, and so for the type of the answer. `keptMs` is for
     * answers that stay true for longer.
     */
    share<T>(name: string, look: () => Promise<T>, keptMs = (_answer: T) => KEPT_MS): Promise<T> {
      const last = looks.get(name);
      const isFresh = last && (last.until === undefined || performance.now() < last.until);
      if (isFresh) return last.answer as Promise<T>;
      const answer = look();
      const entry: Look = { answer };
      looks.set(name, entry);
      const keepFor = (time: number) => {
        entry.until = performance.now() + time;
      };
      answer.then(
        (value) => keepFor(keptMs(value)),
        () => keepFor(KEPT_MS),
      );
      return answer;
    },
    /** After a change: whoever asks from now on gets a new answer. */
    forget: () => looks.clear(),
  };
}

const KEPT_MS = 2000;

export type SharedLooks = ReturnType<typeof createSharedLooks>;

/**
 * Windows ask for the same things every few seconds, each for several of its panels. Those who ask
 * at the same time, or soon after, share one answer.
 */
export function createSharedLooks(keptMs = KEPT_MS) {
  const looks = new Map<string, { answer: Promise<unknown>; endedAt?: number }>();

  return {
    /** The name stands for what is looked at, and so for the type of the answer. */
    share<T>(name: string, look: () => Promise<T>): Promise<T> {
      const last = looks.get(name);
      const isFresh = last && (last.endedAt === undefined || Date.now() - last.endedAt < keptMs);
      if (isFresh) return last.answer as Promise<T>;
      const answer = look();
      const entry: { answer: Promise<unknown>; endedAt?: number } = { answer };
      looks.set(name, entry);
      const end = () => {
        entry.endedAt = Date.now();
      };
      answer.then(end, end);
      return answer;
    },
    /** After a change: whoever asks from now on gets a new answer. */
    forget: () => looks.clear(),
  };
}

/**
 * Answers can overtake each other. The returned function passes an answer on only while no later
 * request was made through it; an outdated answer or failure is dropped.
 */
export function createLatestRequest() {
  let newest = 0;
  return async function latest<T>(request: Promise<T>, show: (answer: T) => void): Promise<void> {
    newest += 1;
    const own = newest;
    try {
      const answer = await request;
      if (own === newest) show(answer);
    } catch (failure) {
      if (own === newest) throw failure;
    }
  };
}

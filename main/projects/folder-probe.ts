const TIMEOUT_MS = 3000;

/**
 * For looks at folders that the user registered. One on a dead network mount may never answer, and
 * each look holds one of the few threads that all file work shares. So callers who ask about the
 * same path share one look, and nobody waits for longer than the limit.
 */
export function createFolderProbe<T>(
  look: (path: string) => Promise<T>,
  timeoutMs = TIMEOUT_MS,
): (path: string) => Promise<T> {
  const running = new Map<string, Promise<T>>();

  function start(path: string) {
    const answer = look(path).finally(() => running.delete(path));
    running.set(path, answer);
    return answer;
  }

  return async (path) => {
    const answer = running.get(path) ?? start(path);
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error("The folder does not answer")), timeoutMs);
    });
    try {
      return await Promise.race([answer, limit]);
    } finally {
      clearTimeout(timer);
    }
  };
}

import { setTimeout as wait } from "node:timers/promises";

const ENGINE_WAIT_MS = 1500;
const LATE = Symbol("late");

/**
 * Nobody waits long for an engine that is starting, or busy with an index run: until it answers, what
 * it last told counts.
 */
export function createLastKnown<T>(ask: () => Promise<T>, atFirst: T): () => Promise<T> {
  let known = atFirst;
  let patienceMs = ENGINE_WAIT_MS;

  async function askAndKeep(): Promise<T> {
    try {
      known = await ask();
      return known;
    } finally {
      patienceMs = ENGINE_WAIT_MS;
    }
  }

  return async () => {
    const answer = askAndKeep();
    const first = await Promise.race([answer, wait(patienceMs, LATE, { ref: false })]);
    if (first !== LATE) return answer;
    // It has been waited for once: the next ones needn't.
    patienceMs = 0;
    return known;
  };
}

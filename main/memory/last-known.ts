import { setTimeout as wait } from "node:timers/promises";

const ENGINE_WAIT_MS = 1500;

/**
 * Nobody waits long for an engine that is starting, or busy with an index run: until it answers, what
 * it last told counts.
 */
export function createLastKnown<T>(ask: () => Promise<T>, atFirst: T): () => Promise<T> {
  let known = atFirst;

  async function askAndKeep(): Promise<T> {
    known = await ask();
    return known;
  }

  return async () => {
    const isLate = wait(ENGINE_WAIT_MS, undefined, { ref: false }).then(() => known);
    return Promise.race([askAndKeep(), isLate]);
  };
}

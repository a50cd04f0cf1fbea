import { createPatience } from "./patience";

const ENGINE_WAIT_MS = 1500;

/**
 * Nobody waits long for an engine that is starting, or busy with an index run: until it answers, what
 * it last told counts.
 */
export function createLastKnown<T>(ask: () => Promise<T>, atFirst: T): () => Promise<T> {
  const inTime = createPatience(ENGINE_WAIT_MS);
  let known = atFirst;

  async function askAndKeep(): Promise<T> {
    known = await ask();
    return known;
  }

  return () => inTime(askAndKeep(), () => known);
}

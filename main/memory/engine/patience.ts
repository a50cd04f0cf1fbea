import { setTimeout as wait } from "node:timers/promises";

const LATE = Symbol("late");

/**
 * Waits for answers, but not for long: what is given with them takes the place of a late one. Once
 * that has happened nobody waits any more, until there is an answer again.
 */
export function createPatience(limitMs: number) {
  let patienceMs = limitMs;

  async function hear<T>(answer: Promise<T>): Promise<T> {
    try {
      return await answer;
    } finally {
      patienceMs = limitMs;
    }
  }

  return async function inTime<T>(answer: Promise<T>, otherwise: () => T): Promise<T> {
    const heard = hear(answer);
    const first = await Promise.race([heard, wait(patienceMs, LATE, { ref: false })]);
    if (first !== LATE) return heard;
    patienceMs = 0;
    return otherwise();
  };
}

import { setImmediate as othersHadTheirTurn } from "node:timers/promises";

/** Half a frame of a smooth window. */
const PIECE_MS = 8;

/**
 * For long work in the main process, which asks between two small steps: every few milliseconds all
 * that waits meanwhile has its turn.
 */
export function createPauses(): () => Promise<unknown> | undefined {
  let begun = performance.now();
  return () => {
    if (performance.now() - begun < PIECE_MS) return undefined;
    return othersHadTheirTurn().then(() => {
      begun = performance.now();
    });
  };
}

import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** More than both halves of the engine's young memory hold. */
const YOUNG_BYTES = 64 * 1024 * 1024;
const FILLER_BYTES = 8 * 1024;

/**
 * Texts can't be overwritten as buffers can. This overwrites those that nobody holds any longer. Out
 * of reach are what the window's own process has of them, and a few copies that the engine has made
 * itself: they may stay until their memory is used again.
 */
export function forgetTexts(): void {
  for (const flag of ["--expose-gc", "--clear-free-memory"]) setFlagsFromString(flag);
  // The engine holds on to the text on which a pattern was last tried: let it be this one.
  / /.test(" ");
  const collect = runInNewContext("gc") as () => void;
  // The first one only moves what is young.
  collect();
  collect();
  overwriteYoungMemory();
  collect();
}

/** Texts that were young have moved on. Their old places are overwritten only by the next ones. */
function overwriteYoungMemory() {
  for (let filled = 0; filled < YOUNG_BYTES; filled += FILLER_BYTES) {
    new Array(FILLER_BYTES / 8).fill(0);
  }
}

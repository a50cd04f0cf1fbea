import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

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
}

import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/**
 * Texts can't be overwritten as buffers can. This overwrites those that nobody holds any longer; a
 * few copies that the engine itself keeps may stay until their memory is used again.
 */
export function forgetTexts(): void {
  for (const flag of ["--expose-gc", "--clear-free-memory"]) setFlagsFromString(flag);
  const collect = runInNewContext("gc") as () => void;
  // The first one only moves what is young.
  collect();
  collect();
}

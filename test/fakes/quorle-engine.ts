import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const packages = join(import.meta.dirname, "quorle-engine");

/** How a Python program finds the small memory engine that the tests bring along. */
export const engineModule = { PYTHONPATH: packages, PYTHONDONTWRITEBYTECODE: "1" };

/**
 * Puts the engine into a folder as the program `quorle`, for a search path. `behaviour` holds the
 * variables that `bridge.py` lists.
 */
export function installEngine(folder: string, behaviour: Record<string, string> = {}): string {
  mkdirSync(folder, { recursive: true });
  const settings = Object.entries({ ...engineModule, ...behaviour })
    .map(([name, value]) => `export ${name}='${value}'`)
    .join("\n");
  const path = join(folder, "quorle");
  writeFileSync(path, `#!/bin/sh\n${settings}\nexec python3 -m qvd_quorle.bridge\n`);
  chmodSync(path, 0o755);
  return path;
}

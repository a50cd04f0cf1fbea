import { chmodSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { onTestFinished } from "vitest";
import { createQuorleBridge } from "../../main/memory/engine/engine-bridge";
import { isRunning } from "../is-running";
import { temporaryFolder } from "../temporary-folder";

const packages = join(import.meta.dirname, "quorle-engine");

/** How a Python program finds the small memory engine that the tests bring along. */
const engineModule = { PYTHONPATH: packages, PYTHONDONTWRITEBYTECODE: "1" };

/**
 * Puts the engine into a folder as the program `quorle`, for a search path. `behaviour` holds the
 * variables that `bridge.py` lists. Each start adds a line with its process to the file `pids`.
 */
export function installEngine(folder: string, behaviour: Record<string, string> = {}): string {
  mkdirSync(folder, { recursive: true });
  const settings = Object.entries({ ...engineModule, ...behaviour })
    .map(([name, value]) => `export ${name}='${value}'`)
    .join("\n");
  const path = join(folder, "quorle");
  const note = `echo $$ >> '${join(folder, "pids")}'`;
  writeFileSync(path, `#!/bin/sh\n${note}\n${settings}\nexec python3 -m qvd_quorle.bridge\n`);
  chmodSync(path, 0o755);
  return path;
}

/** The engine as Vantor talks to it, until the test ends. `kill` ends its process as a crash does. */
export function startEngine(behaviour: Record<string, string> = {}) {
  const workFolder = temporaryFolder();
  const command = installEngine(workFolder, behaviour);
  const discover = async () => ({ command, args: ["bridge"], note: "" });
  const bridge = createQuorleBridge({ discover, workFolder });
  onTestFinished(() => bridge.stop());
  function kill() {
    const pids = readFileSync(join(workFolder, "pids"), "utf8").trim().split("\n");
    const pid = Number(pids.at(-1));
    if (isRunning(pid)) process.kill(pid, "SIGKILL");
  }
  return { ...bridge, kill };
}

/** Writes documents that were last changed two days ago. */
export function writeOldDocuments(root: string, documents: Record<string, string>): void {
  const then = Date.now() / 1000 - 2 * 24 * 3600;
  for (const [path, text] of Object.entries(documents)) {
    const file = join(root, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
    utimesSync(file, then, then);
  }
}

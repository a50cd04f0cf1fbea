import { constants } from "node:fs";
import { access, realpath, stat } from "node:fs/promises";
import { delimiter, dirname, isAbsolute, join } from "node:path";
import { runCommand } from "../../../base/run-command";

/** How the memory engine is started. Without a command there is none on this machine. */
export interface BridgeLaunch {
  command?: string;
  args: string[];
  /** Which way was found, or why there is none. */
  note: string;
}

interface EngineSearch {
  /** Where an installation may have brought the engine along. */
  resourcesFolder: string;
  /** The folders that programs are searched in, as one text. */
  searchPath: string;
  /** An empty folder of ours: Python looks for its modules in the one that it is started in. */
  workFolder: string;
}

const MODULE = "qvd_quorle.bridge";
const PROBE_MS = 8000;
const isWindows = process.platform === "win32";
const ENGINE = isWindows ? "quorle.exe" : "quorle";
const PYTHONS = isWindows ? ["python.exe", "python3.exe"] : ["python3", "python"];

/** Looks anew each time, so that an engine is found as soon as it is installed. */
export async function discoverQuorleBridgeLaunch(search: EngineSearch): Promise<BridgeLaunch> {
  const shipped = join(search.resourcesFolder, "quorle");
  const folders = pathEntries(search.searchPath);
  const adapter = join(shipped, "quorle_bridge_adapter.py");

  const hasAdapter = await isFile(adapter);
  // Asking takes seconds when there are many.
  const python = hasAdapter ? await findPythonWithQuorle(folders, search.workFolder) : undefined;
  if (python !== undefined) {
    const note = `QUORLE Vantor library bridge (${adapter})`;
    return { command: python, args: ["-u", adapter], note };
  }
  const bundled = join(shipped, ENGINE);
  if (await isProgram(bundled)) {
    return { command: bundled, args: ["bridge"], note: "bundled QUORLE bridge" };
  }
  for (const folder of folders) {
    const command = join(folder, ENGINE);
    if (await isProgram(command)) return { command, args: ["bridge"], note: "quorle bridge" };
  }
  if (hasAdapter) {
    const note = `QUORLE adapter found at ${adapter} but no Python with qvd_quorle is available`;
    return { args: [], note };
  }
  const command = await findPythonWithQuorle(folders, search.workFolder);
  return command === undefined
    ? { args: [], note: `QUORLE not installed (quorle / python -m ${MODULE} not found)` }
    : { command, args: ["-m", MODULE], note: `python -m ${MODULE}` };
}

/** Relative folders would mean others in every place that a program is started in. */
function pathEntries(searchPath: string): string[] {
  return searchPath
    .split(delimiter)
    .map((entry) => entry.trim().replace(/^"(.*)"$/, "$1"))
    .filter(isAbsolute);
}

async function findPythonWithQuorle(
  folders: readonly string[],
  workFolder: string,
): Promise<string | undefined> {
  const tried = new Set<string>();
  for (const python of folders.flatMap((folder) => PYTHONS.map((name) => join(folder, name)))) {
    if (!(await isProgram(python))) continue;
    // Two names in one folder are often one interpreter. The same file reached from elsewhere may
    // be that of another environment, with modules of its own.
    const places = await Promise.all([realpath(dirname(python)), realpath(python)]);
    const interpreter = places.join("\0");
    if (tried.has(interpreter)) continue;
    tried.add(interpreter);
    if (await pythonImportsQuorleBridge(python, workFolder)) return python;
  }
  return undefined;
}

async function pythonImportsQuorleBridge(python: string, workFolder: string): Promise<boolean> {
  const options = { cwd: workFolder, maxBytes: 64 * 1024, timeoutMs: PROBE_MS };
  const { code } = await runCommand(python, ["-c", `import ${MODULE}`], options).catch(() => ({
    code: null,
  }));
  return code === 0;
}

async function isProgram(path: string): Promise<boolean> {
  if (!(await isFile(path))) return false;
  return access(path, constants.X_OK).then(
    () => true,
    () => false,
  );
}

const isFile = (path: string) =>
  stat(path).then(
    (stats) => stats.isFile(),
    () => false,
  );

import type { SpawnOptions, StdioOptions } from "node:child_process";
import { accessSync, closeSync, constants, openSync, readSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { resolveExecutableName } from "./executables";
import { guardPipe } from "./process-guard";

interface Launch {
  file: string;
  args: string[];
  stdio: StdioOptions;
}

/** The shell knows descriptors of one digit. */
const LAST_DESCRIPTOR = 9;

/**
 * How to start a program by way of a shell that tells the process guard of it and then becomes it.
 * Nothing where that would make a difference to the program or to whoever starts it: no guard runs,
 * the system would refuse the program, or the shell would drop a part of the environment.
 */
export function selfRegistering(
  file: string,
  args: readonly string[],
  { cwd = ".", env = process.env, argv0, stdio = "pipe" }: SpawnOptions,
): Launch | undefined {
  const guard = guardPipe();
  const streams = typeof stdio === "string" ? [stdio, stdio, stdio] : [...stdio];
  while (streams.length < 3) streams.push("pipe");
  const descriptor = streams.length;
  if (!guard || argv0 !== undefined || descriptor > LAST_DESCRIPTOR) return undefined;
  if (typeof cwd !== "string" || !isStartable(file, cwd, env.PATH)) return undefined;
  if (!Object.keys(env).every((name) => /^[a-z_]\w*$/i.test(name))) return undefined;
  const script = `echo "+ $$" >&${descriptor}; exec ${descriptor}>&-; exec "$@"`;
  return { file: "/bin/sh", args: ["-c", script, "sh", file, ...args], stdio: [...streams, guard] };
}

/** Whether the system would start it. The shell's own refusal would look like the program's. */
function isStartable(file: string, cwd: string, searchPath: string | undefined): boolean {
  // The shell would take it for an option.
  if (file === "" || file.startsWith("-")) return false;
  const exists = (path: string) => isProgram(resolve(cwd, path));
  const isFound = file.includes("/")
    ? exists(file)
    : resolveExecutableName(file, searchPath ?? "", { exists }) !== undefined;
  return isFound && isFolder(cwd);
}

function isFolder(path: string) {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
}

function isProgram(path: string): boolean {
  try {
    if (!statSync(path).isFile()) return false;
    accessSync(path, constants.X_OK);
    const interpreter = /^#! *([^ \n]+)/.exec(firstBytes(path))?.[1];
    if (interpreter !== undefined) accessSync(interpreter, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function firstBytes(path: string): string {
  const file = openSync(path, "r");
  try {
    const bytes = Buffer.alloc(256);
    return bytes.toString("latin1", 0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}

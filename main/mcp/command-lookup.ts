/*
 * Checks an MCP command and replaces its program with a full path, leaving the arguments as they
 * are. A bare name is looked up on PATH; a full path is kept if it leads to a file.
 */
import { stat } from "node:fs/promises";
import path from "node:path";
import { isBatchFile, resolveExecutableName } from "../../base/executables";
import { parseCommand } from "./connection-payloads";

/** The command with the full path of its program, so that it is the same one ever after. */
export async function resolveCommand(value: unknown): Promise<string[]> {
  const [program, ...args] = parseCommand(value);
  return [await resolveProgram(program), ...args];
}

async function resolveProgram(program: string): Promise<string> {
  const refusal = new Error("Rejected MCP command");
  if (isBatchFile(program)) throw refusal;
  if (path.isAbsolute(program) || /^[A-Za-z]:[\\/]/.test(program)) {
    // A missing path makes stat itself reject, with its own error instead of the refusal.
    if (!(await stat(program)).isFile()) throw refusal;
    return program;
  }
  const { PATH = "", PATHEXT: pathExt } = process.env;
  // A relative path with a separator would depend on the current folder, so it is refused.
  const found = /[\\/]/.test(program)
    ? undefined
    : resolveExecutableName(program, PATH, { pathExt });
  if (found === undefined) throw refusal;
  return found;
}

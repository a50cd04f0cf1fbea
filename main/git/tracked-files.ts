import { lstat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { scrubbedEnvironment } from "../../base/executables";
import { findTool, runTool } from "../core/tool-slots";
import { listedPaths, READ_ONLY } from "./repository";
import { ONLY_REAL_REPOSITORIES } from "./repository-place";

const MAX_LIST_BYTES = 16 * 1024 * 1024;
const TIMEOUT_MS = 20_000;

/**
 * The files below a folder that git tracks, deleted ones too. The folder's path is a real one. Fails
 * where a repository stands around it and git doesn't answer: nobody knows then what is in it.
 */
export async function trackedFiles(
  folder: string,
  signal?: AbortSignal,
): Promise<ReadonlySet<string>> {
  if (!(await isWithinRepository(folder))) return new Set();
  const git = findTool("git");
  if (git === undefined) throw new Error("Git is not installed");
  const args = [...ONLY_REAL_REPOSITORIES, "-c", "core.fsmonitor=false", "ls-files", "-z"];
  const listed = await runTool(git, args, {
    cwd: folder,
    env: { ...scrubbedEnvironment(), ...READ_ONLY },
    maxBytes: MAX_LIST_BYTES,
    timeoutMs: TIMEOUT_MS,
    ...(signal && { signal }),
  });
  const paths = listedPaths(listed);
  if (!paths) throw new Error("Git failed");
  return new Set(paths.map((path) => resolve(folder, path)));
}

async function isWithinRepository(folder: string): Promise<boolean> {
  const isThere = await lstat(join(folder, ".git")).then(
    () => true,
    () => false,
  );
  const parent = dirname(folder);
  return isThere || (parent !== folder && isWithinRepository(parent));
}

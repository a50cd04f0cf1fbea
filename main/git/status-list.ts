import type { GitStatusEntry } from "../../common/git-status";
import { isComplete, NO_LOOK_INTO_SUBMODULES, type Repository } from "./repository";
import { parsePorcelainV2 } from "./status-parser";

/** Some hundred thousand files. */
const ALL_CHANGES_BYTES = 64 * 1024 * 1024;

export const GIT_STATUS_ARGS = [
  "status",
  "--porcelain=v2",
  "-z",
  "-b",
  "--untracked-files=all",
  NO_LOOK_INTO_SUBMODULES,
];

/** Every change, also behind the first thousand, with which the shown list ends. */
export async function allChanges(
  repository: Repository,
): Promise<GitStatusEntry[] | "failed" | "too-many"> {
  const output = await repository.read(GIT_STATUS_ARGS, { maxBytes: ALL_CHANGES_BYTES });
  if (output.stopped === "enough-output") return "too-many";
  if (!isComplete(output)) return "failed";
  return parsePorcelainV2(output.stdout, false, Number.POSITIVE_INFINITY).entries;
}

/** The path that a file had before it was renamed, in the index or since then. */
export async function renamedFrom(
  repository: Repository,
  path: string,
  staged: boolean,
): Promise<string | undefined> {
  const args = [...GIT_STATUS_ARGS, "--untracked-files=no"];
  const output = await repository.read(args, { maxBytes: ALL_CHANGES_BYTES });
  if (!isComplete(output)) return undefined;
  const { entries } = parsePorcelainV2(output.stdout, false, Number.POSITIVE_INFINITY);
  const entry = entries.find((each) => each.path === path);
  return (entry && oldPath(entry, staged)) ?? undefined;
}

/** A file may be renamed on one side and edited on the other. */
export function oldPath({ renameFrom, xy }: GitStatusEntry, staged: boolean): string | null {
  return xy[staged ? 0 : 1] === "R" ? renameFrom : null;
}

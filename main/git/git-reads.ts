/*
 * Answers what has changed in a project, as a list with totals or as the diff of one path. Both
 * readings look the project up afresh, open its repository and run git with a limit on its output.
 * They differ in how they fail: a status tells of missing git or a missing repository in its
 * answer and may be cut short, while a diff throws in these cases.
 */
import { realpath } from "node:fs/promises";
import { HOST_PATH_STYLE, isInsideRoot, lexicalInside } from "../../base/path-containment";
import type {
  GitDiffRequest,
  GitDiffResult,
  GitLineTotals,
  GitStatusEntry,
  GitStatusResult,
} from "../../common/git-status";
import { readPlainFile } from "../projects/plain-file";
import type { ProjectRoot } from "../projects/project-roots";
import {
  isComplete,
  isMergeUnderWay,
  jailGitPath,
  NO_LOOK_INTO_SUBMODULES,
  openRepository,
  projectFolder,
  type Repository,
} from "./repository";
import { GIT_STATUS_ARGS, renamedFrom } from "./status-list";
import { parseNumstat, parsePorcelainV2 } from "./status-parser";

/**
 * Past this the list is cut and marked as truncated.
 */
const STATUS_BYTES = 8 * 1024 * 1024;
/**
 * Past this there are no totals.
 */
const NUMSTAT_BYTES = 1024 * 1024;
/**
 * Past this the diff is an error, as a part of one could be taken for the whole.
 */
const DIFF_BYTES = 2 * 1024 * 1024;
/** Of all untracked files together, read to count their lines. */
const UNTRACKED_BYTES = 2 * 1024 * 1024;

/**
 * Shared by the diff and the totals. Git is kept from running diff and text conversion programs
 * that settings name, and from adding colour codes that would get into the parsed text.
 */
const DIFF_ARGS = [
  "diff",
  "--no-color",
  "--no-ext-diff",
  "--no-textconv",
  "--submodule=short",
  NO_LOOK_INTO_SUBMODULES,
];

interface GitReadsInput {
  loadProjects(): Promise<readonly ProjectRoot[]>;
  env?: NodeJS.ProcessEnv;
}

export type GitReads = ReturnType<typeof createGitReads>;

/** What changed in a project, for looking at it. */
export function createGitReads({ loadProjects, env = process.env }: GitReadsInput) {
  return {
    async status(projectId: string, signal: AbortSignal): Promise<GitStatusResult> {
      const root = await projectFolder(await loadProjects(), projectId);
      const repository = await openRepository(root, { env, signal });
      if (repository === "no-git") return { available: false };
      if (repository === "no-repository") return { available: true, repository: false };
      const output = await repository.read(GIT_STATUS_ARGS, { maxBytes: STATUS_BYTES });
      const isCut = output.stopped !== undefined;
      // A run that was stopped early is not judged by its exit code; what it wrote until then is
      // still used.
      if (!isCut && output.code !== 0) throw new Error("Git failed");
      const { entries, ...tree } = parsePorcelainV2(output.stdout, isCut);
      const truncated = isCut || tree.truncated;
      const kept = entries.filter((entry) => staysInside(root, entry));
      // Asks all entries, also those that are not kept, since they too are staged.
      const isNothingStaged = !entries.some(({ staged }) => staged);
      const [totals, isMerging] = await Promise.all([
        // A sum over a part of the changes would look like the whole.
        truncated ? undefined : lineTotals(repository, kept, signal),
        isNothingStaged && isMergeUnderWay(repository),
      ]);
      // The order counts: entries and truncated come after the parsed tree, so that a cut output
      // isn't overruled by the parser's own flag.
      return {
        ...tree,
        ...totals,
        ...(isMerging && { isMerging }),
        entries: kept,
        truncated,
        available: true,
        repository: true,
      };
    },

    async diff(request: GitDiffRequest, signal: AbortSignal): Promise<GitDiffResult> {
      const root = await projectFolder(await loadProjects(), request.projectId);
      const path = await jailGitPath(root, request.relativePath);
      const repository = await openRepository(root, { env, signal });
      if (repository === "no-git") throw new Error("Git is unavailable");
      if (repository === "no-repository") throw new Error("Not a repository");
      const side = request.staged ? ["--cached"] : [];
      // Without its old path a renamed file would look new as a whole.
      const from = await renamedFrom(repository, path, request.staged);
      // Git can pair the two names only when both are among the paths it is limited to.
      const paths = from === undefined ? [path] : [from, path];
      const output = await repository.read([...DIFF_ARGS, "-M", ...side, "--", ...paths], {
        maxBytes: DIFF_BYTES,
      });
      if (output.stopped) throw new Error("Diff is too large");
      if (output.code !== 0) throw new Error("Git failed");
      const text = output.stdout.toString();
      return isBinaryDiff(text) ? { binary: true } : { binary: false, text };
    },
  };
}

/** Git says so on a line of its own; the lines of a text begin with another sign. */
function isBinaryDiff(text: string) {
  // Lines of content start with a space, a plus or a minus, so a text that holds the words "Binary
  // files a and b differ" doesn't match at the start of a line.
  return text.includes("\0") || /^Binary files (?:.* )?differ$/m.test(text);
}

function staysInside(root: string, { path, renameFrom }: GitStatusEntry) {
  try {
    // An entry is dropped when either its path or its old one leads out of the project.
    for (const each of [path, renameFrom ?? ""]) lexicalInside(root, each, HOST_PATH_STYLE);
    return true;
  } catch {
    return false;
  }
}

/** Nothing when a part can't be counted, as before the first commit. */
async function lineTotals(
  repository: Repository,
  entries: readonly GitStatusEntry[],
  signal: AbortSignal,
): Promise<GitLineTotals | undefined> {
  // Against HEAD, staged and unstaged changes are counted together. Untracked files are not in it
  // and are added below.
  const args = [...DIFF_ARGS, "--numstat", "-z", "HEAD", "--"];
  const output = await repository.read(args, { maxBytes: NUMSTAT_BYTES });
  if (!isComplete(output)) return undefined;
  const { additions, deletions } = parseNumstat(output.stdout);
  const untracked = entries.filter((entry) => entry.untracked).map(({ path }) => path);
  const added = await untrackedLines(repository.root, untracked).catch(() => undefined);
  // A cancelled reading may have ended as an uncounted one above, so the signal is asked before
  // the result is used.
  if (signal.aborted) throw new Error("Cancelled");
  return added === undefined ? undefined : { additions: additions + added, deletions };
}

async function untrackedLines(root: string, paths: readonly string[]): Promise<number | undefined> {
  let lines = 0;
  let bytesLeft = UNTRACKED_BYTES;
  for (const path of paths) {
    // The path is checked as written, then again after links are followed, as a link inside the
    // project may point out of it.
    const file = await realpath(lexicalInside(root, path, HOST_PATH_STYLE));
    const isInside = isInsideRoot(root, file, HOST_PATH_STYLE);
    // What is left of the common limit is the limit for this file. An empty file still gives a
    // buffer and doesn't end the count.
    const bytes = isInside ? await readPlainFile(file, bytesLeft) : undefined;
    if (!bytes) return undefined;
    bytesLeft -= bytes.length;
    lines += countTextLines(bytes);
  }
  return lines;
}

/** A last line without an end counts too. Nothing in a binary file does. */
function countTextLines(bytes: Buffer): number {
  if (bytes.length === 0 || bytes.includes(0)) return 0;
  let ends = 0;
  // Counts line feeds. "x\ny" has one and doesn't end with it, so it makes two lines; "x\ny\n" has
  // two and makes two as well.
  for (let at = bytes.indexOf(10); at >= 0; at = bytes.indexOf(10, at + 1)) ends += 1;
  return bytes.at(-1) === 10 ? ends : ends + 1;
}

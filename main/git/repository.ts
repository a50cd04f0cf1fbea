import { realpath } from "node:fs/promises";
import { dirname } from "node:path";
import { scrubbedEnvironment } from "../../base/executables";
import { HOST_PATH_STYLE, lexicalInside, pathApi } from "../../base/path-containment";
import type { CommandResult } from "../../base/run-command";
import { findTool, runTool } from "../core/tool-slots";
import type { ProjectRoot } from "../projects/project-roots";
import { isInside, isSamePath, realFolder } from "../projects/root-jail";
import { ONLY_REAL_REPOSITORIES, PLACE_ARGS, repositoryPlace } from "./repository-place";

const PROBE_BYTES = 64 * 1024;

/** A file may be called "[id].tsx" or ":!x", which git would take for a pattern. */
export const LITERAL_PATHS = "--literal-pathspecs";

/** Of an entry in the index that names another repository's commit. */
export const SUBMODULE_MODE = "160000";

/**
 * Git looks into a submodule with that one's own settings, which may name programs. So submodules
 * show only that they stand at another commit, which is also all that can be staged of them.
 */
export const NO_LOOK_INTO_SUBMODULES = "--ignore-submodules=dirty";

interface RunOptions {
  maxBytes: number;
  input?: Buffer;
  /** Beside the search path and the home folder. */
  env?: NodeJS.ProcessEnv;
  /** In place of the request's own. */
  signal?: AbortSignal;
}

/** A project whose folder is the top of a working tree. */
export interface Repository {
  /** The project's real folder. */
  root: string;
  /** Where git keeps the index. */
  gitFolder: string;
  /**
   * For looking: nothing is written, and no program runs that the repository's settings name. Paths
   * are taken literally.
   */
  read(args: readonly string[], options: RunOptions): Promise<CommandResult>;
  /** For what the user asked for: hooks and filters run as in a terminal. */
  change(args: readonly string[], options: RunOptions): Promise<CommandResult>;
}

type FoundRepository = Repository | "no-git" | "no-repository";

interface GitContext {
  env: NodeJS.ProcessEnv;
  signal: AbortSignal;
}

/** The real folder of a registered project, visible or not. */
export async function projectFolder(
  projects: readonly ProjectRoot[],
  projectId: string,
): Promise<string> {
  const project = projects.find(({ id }) => id === projectId);
  if (!project) throw new Error("Unknown project");
  return realFolder(project.path);
}

export async function openRepository(
  root: string,
  { env, signal }: GitContext,
): Promise<FoundRepository> {
  const git = findTool("git", env);
  if (git === undefined) return "no-git";
  const baseEnv = scrubbedEnvironment(env);
  const run = (args: readonly string[], { env: more, ...options }: RunOptions) =>
    runTool(git, args, {
      cwd: root,
      signal,
      env: { ...baseEnv, ...more },
      ...options,
    });

  const found = await run(PLACE_ARGS, { maxBytes: PROBE_BYTES });
  const place = isComplete(found) ? await repositoryPlace(root, found.stdout) : undefined;
  if (!place) return "no-repository";
  if (!isSamePath(place.top, root)) throw new Error("Repository is outside the project");

  const harmless = await harmlessSettings((args) => run(args, { maxBytes: PROBE_BYTES }));
  return {
    root,
    gitFolder: place.gitFolder,
    read: (args, options) =>
      run([LITERAL_PATHS, ...ONLY_REAL_REPOSITORIES, ...harmless, ...args], {
        ...options,
        env: { ...READ_ONLY, ...options.env },
      }),
    change: run,
  };
}

/** For taking something back, which a cancelled request must not leave undone. */
export function uncancelled({ read, change, ...place }: Repository): Repository {
  const { signal } = new AbortController();
  return {
    ...place,
    read: (args, options) => read(args, { ...options, signal }),
    change: (args, options) => change(args, { ...options, signal }),
  };
}

/**
 * A look must not refresh the index file, nor fetch what a partial clone lacks: how to reach the
 * other side is a command in the repository's settings.
 */
export const READ_ONLY = { GIT_OPTIONAL_LOCKS: "0", GIT_ALLOW_PROTOCOL: "none" };

/**
 * Whoever can write files in a project can write its `.git/config` too, which names programs that
 * git starts when it only looks. These options switch them off; what the user's own settings name
 * stays, since without it large files and line ends would show as changed.
 */
export async function harmlessSettings(
  run: (args: readonly string[]) => Promise<CommandResult>,
): Promise<string[]> {
  const list = await run(
    ["config", "--null", "--show-scope", "--includes"].concat("--get-regexp", "^filter\\."),
  );
  const isNothingSet = list.code === 1;
  if (!isComplete(list) && !isNothingSet) throw new Error("Git failed");
  const pieces = list.stdout.toString().split("\0");
  const own = new Map<string, string>();
  const foreign = new Set<string>();
  for (let at = 0; at + 1 < pieces.length; at += 2) {
    const [scope, setting = ""] = [pieces[at], pieces[at + 1]];
    const nameEnd = setting.includes("\n") ? setting.indexOf("\n") : setting.length;
    const name = setting.slice(0, nameEnd);
    if (scope === "local" || scope === "worktree") foreign.add(name);
    else own.set(name, setting.slice(nameEnd + 1));
  }
  // An option ends its name at the first "=", and would switch off something else.
  if ([...foreign].some((name) => name.includes("="))) throw new Error("Git failed");
  const settings = [...foreign].map((name) => {
    const whenUnset = name.endsWith(".required") ? "false" : "";
    return `${name}=${own.get(name) ?? whenUnset}`;
  });
  return ["core.fsmonitor=false", ...settings].flatMap((setting) => ["-c", setting]);
}

/** A merge or a cherry-pick waits for its commit, which may change nothing. */
export async function isMergeUnderWay({ read }: Repository): Promise<boolean> {
  for (const head of ["MERGE_HEAD", "CHERRY_PICK_HEAD"]) {
    const probe = await read(["rev-parse", "-q", "--verify", head], { maxBytes: PROBE_BYTES });
    if (isComplete(probe)) return true;
  }
  return false;
}

/** The command ended by itself and well. */
export function isComplete({ code, stopped }: CommandResult): boolean {
  return code === 0 && !stopped;
}

/** The paths of a listing that ends each with a NUL; nothing when it is not whole. */
export function listedPaths(result: CommandResult): string[] | undefined {
  const text = result.stdout.toString();
  if (!isComplete(result) || (text !== "" && !text.endsWith("\0"))) return undefined;
  return text.split("\0").filter(Boolean);
}

/**
 * The path as git names it, for a file that may be deleted together with its folder. Links on the
 * way must not lead out of the project.
 */
export async function jailGitPath(root: string, relativePath: string): Promise<string> {
  // Its name has bytes that are no text, and git would look for another file.
  if (relativePath.includes("\uFFFD")) throw new Error("Rejected path");
  const path = lexicalInside(root, relativePath, HOST_PATH_STYLE);
  const api = pathApi(HOST_PATH_STYLE);
  const normalized = api.relative(root, path);
  if (normalized === "" || !isInside(root, await nearestRealPath(path))) {
    throw new Error("Rejected path");
  }
  return normalized.replaceAll(api.sep, "/");
}

async function nearestRealPath(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch {
    return nearestRealPath(dirname(path));
  }
}

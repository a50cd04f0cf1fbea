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

interface IndexOptions extends RunOptions {
  withFilters: boolean;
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
  /**
   * For the index alone, which needs no hook and nothing from elsewhere. Paths are taken literally.
   * Of the programs that the repository's settings name only `filters` run, and only for staging:
   * they say what is stored of a file.
   */
  changeIndex(args: readonly string[], options: IndexOptions): Promise<CommandResult>;
  /** Programs that the repository's own settings name. */
  filters: readonly string[];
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

  const filters = await filterSettings((args) => run(args, { maxBytes: PROBE_BYTES }));
  const harmless = withoutPrograms(filters);
  return {
    root,
    gitFolder: place.gitFolder,
    read: (args, options) =>
      run([LITERAL_PATHS, ...ONLY_REAL_REPOSITORIES, ...harmless, ...args], {
        ...options,
        env: { ...READ_ONLY, ...options.env },
      }),
    changeIndex: (args, { withFilters, ...options }) =>
      run([LITERAL_PATHS, ...NO_HOOKS, ...(withFilters ? NO_MONITOR : harmless), ...args], {
        ...options,
        env: NO_FETCH,
      }),
    filters: programsOf(filters),
    change: run,
  };
}

/** For taking something back, which a cancelled request must not leave undone. */
export function uncancelled(repository: Repository): Repository {
  const { read, changeIndex, change } = repository;
  const { signal } = new AbortController();
  return {
    ...repository,
    read: (args, options) => read(args, { ...options, signal }),
    changeIndex: (args, options) => changeIndex(args, { ...options, signal }),
    change: (args, options) => change(args, { ...options, signal }),
  };
}

/**
 * A partial clone fetches what it lacks, and how to reach the other side is a command in the
 * repository's settings.
 */
const NO_FETCH = { GIT_ALLOW_PROTOCOL: "none" };

/** A look must not refresh the index file either. */
export const READ_ONLY = { GIT_OPTIONAL_LOCKS: "0", ...NO_FETCH };

const NO_MONITOR = ["-c", "core.fsmonitor=false"];
const NO_HOOKS = ["-c", "core.hooksPath=/dev/null"];

interface FilterSettings {
  /** Of the user and the system, by name. */
  own: ReadonlyMap<string, string>;
  /** Of the repository. */
  foreign: ReadonlyMap<string, string>;
}

type RunGit = (args: readonly string[]) => Promise<CommandResult>;

/**
 * Whoever can write files in a project can write its `.git/config` too, which names programs that
 * git starts when it only looks. These options switch them off; what the user's own settings name
 * stays, since without it large files and line ends would show as changed.
 */
export async function harmlessSettings(run: RunGit): Promise<string[]> {
  return withoutPrograms(await filterSettings(run));
}

async function filterSettings(run: RunGit): Promise<FilterSettings> {
  const list = await run(
    ["config", "--null", "--show-scope", "--includes"].concat("--get-regexp", "^filter\\."),
  );
  const isNothingSet = list.code === 1;
  if (!isComplete(list) && !isNothingSet) throw new Error("Git failed");
  const pieces = list.stdout.toString().split("\0");
  const own = new Map<string, string>();
  const foreign = new Map<string, string>();
  for (let at = 0; at + 1 < pieces.length; at += 2) {
    const [scope, setting = ""] = [pieces[at], pieces[at + 1]];
    const nameEnd = setting.includes("\n") ? setting.indexOf("\n") : setting.length;
    const settings = scope === "local" || scope === "worktree" ? foreign : own;
    settings.set(setting.slice(0, nameEnd), setting.slice(nameEnd + 1));
  }
  // An option ends its name at the first "=", and would switch off something else.
  if ([...foreign.keys()].some((name) => name.includes("="))) throw new Error("Git failed");
  return { own, foreign };
}

function withoutPrograms({ own, foreign }: FilterSettings): string[] {
  const settings = [...foreign.keys()].flatMap((name) => {
    const whenUnset = name.endsWith(".required") ? "false" : "";
    return ["-c", `${name}=${own.get(name) ?? whenUnset}`];
  });
  return [...NO_MONITOR, ...settings];
}

/** The programs that run when a file is staged, each once. */
function programsOf({ foreign }: FilterSettings): string[] {
  const programs = [...foreign].filter(([name]) => /\.(?:clean|process)$/.test(name));
  return [...new Set(programs.map(([, program]) => program).filter(Boolean))];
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

import { realpath } from "node:fs/promises";
import { scrubbedEnvironment } from "../../base/executables";
import { HOST_PATH_STYLE, lexicalInside, pathApi } from "../../base/path-containment";
import { type CommandResult, runCommand } from "../../base/run-command";
import { canonicalizeRoots, rootsNamed } from "../../base/workspace-roots";
import type { GitToolName } from "../../common/workspace-tools";
import { findTool } from "../core/tool-slots";
import { isInside } from "../projects/root-jail";
import {
  ArgumentError,
  type GitToolArguments,
  isGitTool,
  parseGitArguments,
  revisionsToVerify,
} from "./agent-tool-arguments";
import { type GitOutput, shapeGitOutput } from "./agent-tool-output";
import { harmlessSettings, isComplete, READ_ONLY } from "./repository";
import {
  isHistoryWithin,
  ONLY_REAL_REPOSITORIES,
  PLACE_ARGS,
  repositoryPlace,
} from "./repository-place";

const OUTPUT_BYTES = 192 * 1024;
const JUDGED_BYTES = 4 * 1024 * 1024;
/** Around each change: enough to see an end of a private key, whose middle looks like nothing. */
const JUDGED_CONTEXT = 60;
const PROBE_BYTES = 16 * 1024;
const COMMAND_TIMEOUT_MS = 15_000;
/** Agents give up after twenty seconds: they should hear why before that. */
const CALL_TIMEOUT_MS = 18_000;

export type GitAgentToolResult =
  | { ok: false; code: string; message: string }
  | { ok: true; tool: GitToolName; withheld: number; truncated: boolean; note?: string };

interface GitToolAuthorization {
  allowed: boolean;
  /** Paths that no agent may see, beside those that Vantor knows of. */
  safeguardPatterns: readonly string[];
}

export interface GitInspection {
  authorize(): Promise<GitToolAuthorization>;
  audit(event: Record<string, unknown>): void;
  signal: AbortSignal;
  env?: NodeJS.ProcessEnv;
  /** Of the whole call. */
  timeoutMs?: number;
}

/** Ends a call with an answer for the agent. */
class ToolFailure extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** Answers what an agent wants to know of a repository below the roots that its turn may read. */
export async function executeGitTool(
  name: string,
  rawArguments: unknown,
  roots: readonly string[],
  inspection: GitInspection,
): Promise<GitAgentToolResult> {
  try {
    if (!isGitTool(name)) throw new ToolFailure("UNKNOWN_TOOL", "Unknown Git tool");
    return await inspect(name, parseGitArguments(name, rawArguments), roots, inspection);
  } catch (error) {
    const failure =
      error instanceof ArgumentError ? new ToolFailure("INVALID_ARGUMENT", error.message) : error;
    if (!(failure instanceof ToolFailure)) throw error;
    const { code, message } = failure;
    const outcome = code === "NOT_AUTHORIZED" ? "denied" : "error";
    inspection.audit({ tool: name, outcome, code });
    return { ok: false, code, message };
  }
}

async function inspect(
  tool: GitToolName,
  args: GitToolArguments,
  roots: readonly string[],
  { authorize, audit, signal, env = process.env, timeoutMs = CALL_TIMEOUT_MS }: GitInspection,
): Promise<GitAgentToolResult> {
  const { allowed, safeguardPatterns } = await authorize();
  if (!allowed) {
    const text = "Git inspection is not authorized for this workspace";
    throw new ToolFailure("NOT_AUTHORIZED", text);
  }
  const git = findTool("git", env);
  if (git === undefined) {
    throw new ToolFailure("GIT_UNAVAILABLE", "Git is not installed or is not on PATH");
  }
  const realRoots = await canonicalizeRoots(roots);
  const directory = await locateDirectory(args, realRoots);
  const gitEnv = gitEnvironment(env);
  const end = performance.now() + timeoutMs;

  async function run(gitArgs: readonly string[], maxBytes: number): Promise<CommandResult> {
    const timeLeft = Math.max(1, Math.min(COMMAND_TIMEOUT_MS, end - performance.now()));
    const options = { cwd: directory, env: gitEnv, maxBytes, timeoutMs: timeLeft, signal };
    const failed = { code: null, stdout: Buffer.alloc(0) };
    return runCommand(git as string, gitArgs, options).catch(() => failed);
  }

  async function probe(...gitArgs: string[]): Promise<CommandResult> {
    const result = await run(gitArgs, PROBE_BYTES);
    if (result.stopped === "timeout") {
      throw new ToolFailure("TIMEOUT", "Git did not answer in time");
    }
    return result;
  }

  const below = await pathBelowTop(directory, realRoots, probe);
  for (const revision of revisionsToVerify(args)) {
    const commit = `${revision}^{commit}`;
    if (!isComplete(await probe("rev-parse", "--verify", "--quiet", "--end-of-options", commit))) {
      const text = `Revision "${revision}" is not a commit in this repository`;
      throw new ToolFailure("REVISION_NOT_FOUND", text);
    }
  }
  const harmless = await harmlessSettings((gitArgs) => probe(...gitArgs)).catch(() => {
    throw gitFailed();
  });

  const ownPart = below === "" ? [] : ["."];
  const pathspecs = args.paths.length > 0 ? args.paths : ownPart;

  async function answer(wanted: GitToolArguments, maxBytes: number): Promise<GitOutput> {
    const command = [...COMMON, ...harmless, ...COMMANDS[tool](wanted), "--", ...pathspecs];
    const { code, stdout, stopped } = await run(command, maxBytes);
    if (stopped === "timeout") {
      const text = "Git did not finish in time; narrow the request with paths or a smaller limit";
      throw new ToolFailure("TIMEOUT", text);
    }
    if (stopped === "aborted") throw new ToolFailure("CANCELLED", "Git inspection was cancelled");
    const isCut = stopped !== undefined;
    if (!isCut && code !== 0) throw gitFailed();
    return { bytes: stdout, isCut };
  }

  const output = await answer(args, OUTPUT_BYTES);
  const isPatch = (tool === "git_show" || tool === "git_diff") && args.output === "patch";
  const judged = isPatch
    ? await answer({ ...args, context: JUDGED_CONTEXT }, JUDGED_BYTES)
    : undefined;
  const { isCut } = output;
  const shaped = shapeGitOutput(tool, output, safeguardPatterns, judged);
  const { withheld } = shaped;
  const truncated = isCut || shaped.truncated;
  audit({ tool, outcome: "ok", withheld, truncated });
  const note =
    "Output reached the size limit; narrow the request with paths, a smaller limit, or a different revision";
  return { ok: true, tool, ...shaped.fields, withheld, truncated, ...(isCut && { note }) };
}

const gitFailed = () => new ToolFailure("GIT_FAILED", "Git could not complete the request");

const outside = (message: string) => new ToolFailure("PATH_OUTSIDE_SCOPE", message);

/** The real folder that the call is about. Without a scope it is the first root. */
async function locateDirectory({ scope, directory }: GitToolArguments, roots: readonly string[]) {
  if (roots.length === 0) throw outside("No authorized project root is available");
  const [root] = scope === null ? roots : rootsNamed(roots, scope);
  if (root === undefined) {
    throw outside("The requested scope is not an authorized project root");
  }
  if (directory === null) return root;
  try {
    const reached = await realpath(lexicalInside(root, directory, HOST_PATH_STYLE));
    if (isInside(root, reached)) return reached;
  } catch {
    // Told below.
  }
  throw outside("The requested directory is outside the authorized project root or does not exist");
}

/** Empty for the top itself. Fails when the agent may not know the history that git has found. */
async function pathBelowTop(
  directory: string,
  roots: readonly string[],
  probe: (...gitArgs: string[]) => Promise<CommandResult>,
): Promise<string> {
  const found = await probe(...PLACE_ARGS);
  const place = isComplete(found) ? await repositoryPlace(directory, found.stdout) : undefined;
  if (place && !isInside(place.top, directory)) {
    const text = "The Git repository does not contain the requested directory";
    throw new ToolFailure("NOT_A_REPOSITORY", text);
  }
  const workingTreeSetting = async () =>
    (await probe("config", "--get", "core.worktree")).stdout.toString().trim();
  if (!place || !(await isHistoryWithin(roots, place, workingTreeSetting))) {
    const text = "The directory is not a Git repository, or Git refused to open it";
    throw new ToolFailure("NOT_A_REPOSITORY", text);
  }
  return pathApi(HOST_PATH_STYLE).relative(place.top, directory);
}

/** Neither the system's nor the user's settings count, and git asks nobody anything. */
function gitEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return {
    ...scrubbedEnvironment(env),
    ...READ_ONLY,
    GIT_TERMINAL_PROMPT: "0",
    GIT_PAGER: "cat",
    PAGER: "cat",
    GIT_EXTERNAL_DIFF: "",
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_GLOBAL: process.platform === "win32" ? "NUL" : "/dev/null",
    GIT_LITERAL_PATHSPECS: "1",
    LC_ALL: "C",
  };
}

const COMMON = [
  ...ONLY_REAL_REPOSITORIES,
  "--no-optional-locks",
  "--no-pager",
  ...[
    "core.fsmonitor=false",
    "core.pager=cat",
    "core.quotepath=false",
    "color.ui=false",
    "log.showSignature=false",
    "diff.external=",
    "status.submoduleSummary=false",
    "diff.submodule=short",
    "diff.relative=false",
    "i18n.logOutputEncoding=UTF-8",
  ].flatMap((setting) => ["-c", setting]),
];

const HARMLESS_DIFF = ["--no-color", "--no-ext-diff", "--no-textconv"];
/** Withholding goes by the paths in the headers, whose form the repository's settings could change. */
const HEADERS = ["--src-prefix=a/", "--dst-prefix=b/"];

const COMMANDS: Record<GitToolName, (args: GitToolArguments) => string[]> = {
  git_status: () => [
    "status",
    "--porcelain=v2",
    "-z",
    "-b",
    "--untracked-files=normal",
    "--ignore-submodules=all",
  ],
  git_log: ({ limit, skip, revision }) => [
    "log",
    ...HARMLESS_DIFF,
    "--no-show-signature",
    "--decorate=no",
    "--no-notes",
    `--max-count=${limit}`,
    `--skip=${skip}`,
    "--format=%H%x1f%an%x1f%aI%x1f%s%x1e",
    "--end-of-options",
    revision ?? "HEAD",
  ],
  git_show: ({ revision, ...args }) => [
    "show",
    ...HARMLESS_DIFF,
    ...HEADERS,
    "--ignore-submodules=all",
    "--no-show-signature",
    "--decorate=no",
    "--no-notes",
    "--format=commit %H%nAuthor: %an%nDate: %aI%nParents: %P%n%n%B",
    ...viewOf(args, ["--patch"]),
    "--end-of-options",
    revision ?? "HEAD",
  ],
  git_diff: ({ staged, base, target, ...args }) => [
    "diff",
    ...HARMLESS_DIFF,
    ...HEADERS,
    "--ignore-submodules=all",
    ...(staged ? ["--cached"] : []),
    ...viewOf(args),
    "--end-of-options",
    ...[base, target].filter((revision) => revision !== null),
  ],
};

function viewOf(
  { output, context }: Pick<GitToolArguments, "output" | "context">,
  patch: string[] = [],
) {
  return {
    patch: [...patch, `-U${context}`],
    stat: ["--stat=120"],
    names: ["--name-status"],
  }[output];
}

import { dirname } from "node:path";
import { isBatchFile, scrubbedEnvironment } from "../../../base/executables";
import { runCommand } from "../../../base/run-command";
import { parsedObject } from "../../../common/json";
import { claudeToolDirs, discoverClaudeExecutable } from "../cli-discovery";
import { cachedLoginShellPath } from "../login-shell-path";

const RUN_TIMEOUT_MS = 20_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;

export interface ClaudeAuthStatus {
  loggedIn: boolean;
  email: string;
  orgName: string;
  authMethod: string;
  subscription: string;
}

/** The `claude` command line, as it is installed on this machine or as the user has set it. */
export async function findClaude(
  override: string | null,
  env: NodeJS.ProcessEnv,
): Promise<string | undefined> {
  const find = (searchPath: string) =>
    discoverClaudeExecutable({ home: homeOf(env), searchPath, pathExt: env.PATHEXT }, override);
  const found = find(env.PATH ?? "");
  if (found !== undefined) return found;
  const shellPath = await cachedLoginShellPath();
  return shellPath === undefined ? undefined : find(shellPath);
}

export const homeOf = (env: NodeJS.ProcessEnv) => env.HOME || env.USERPROFILE;

/** Claude Code runs on a Node that may lie where only the user's shell would look. */
export function claudeEnvironment(
  env: NodeJS.ProcessEnv,
  executable: string,
  effort: string | null = null,
): Record<string, string> {
  const { PATH = "", ...scrubbed } = scrubbedEnvironment(env);
  const home = homeOf(env);
  const { platform } = process;
  const folders = [
    ...(platform === "darwin" ? ["/opt/homebrew/bin", "/usr/local/bin"] : []),
    ...(platform === "darwin" && home ? [`${home}/bin`] : []),
    ...(home ? claudeToolDirs(platform, home) : []),
    dirname(executable),
    PATH,
  ];
  return {
    ...scrubbed,
    ...(effort !== null && { CLAUDE_CODE_EFFORT_LEVEL: effort }),
    PATH: folders.filter(Boolean).join(platform === "win32" ? ";" : ":"),
  };
}

/** Vantor's tools may wait for the user's word, and queries for a distant database. */
const TOOL_TIMEOUT_MS = 420_000;

/** The adapter runs this very command line, not the one that it brings along. */
export function adapterEnvironment(
  env: NodeJS.ProcessEnv,
  executable: string,
  effort: string | null,
): Record<string, string> {
  return {
    ...claudeEnvironment(env, executable, effort),
    MCP_TOOL_TIMEOUT: String(TOOL_TIMEOUT_MS),
    // What goes on after the turn could ask nobody any more, and would end with the next one.
    CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: "1",
    // Files that a prompt mentions would go to the model unasked. Older versions don't know this.
    CLAUDE_CODE_DISABLE_FILE_MENTIONS: "1",
    // It would keep notes about the project among the user's own.
    CLAUDE_CODE_DISABLE_AUTO_MEMORY: "1",
    // The adapter starts the program itself, which Windows does not allow with batch files.
    ...(!isBatchFile(executable) && { CLAUDE_CODE_EXECUTABLE: executable }),
  };
}

/** The exit code is null for a command that could not run to its end. */
export async function runClaude(
  file: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
): Promise<{ code: number | null; stdout: string }> {
  try {
    const { code, stdout } = await runCommand(file, args, {
      env: claudeEnvironment(env, file),
      input: "",
      maxBytes: MAX_OUTPUT_BYTES,
      timeoutMs: RUN_TIMEOUT_MS,
    });
    return { code, stdout: stdout.toString("utf8") };
  } catch {
    return { code: null, stdout: "" };
  }
}

/** What `claude auth status` prints; null when that can't be read. */
export function parseClaudeAuthStatus(output: string): ClaudeAuthStatus | null {
  const start = output.indexOf("{");
  const status = start < 0 ? undefined : parsedObject(output.slice(start));
  if (!status) return null;
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  const { loggedIn, email, orgName, authMethod, subscriptionType } = status;
  return {
    loggedIn: loggedIn === true,
    email: text(email),
    orgName: text(orgName),
    authMethod: text(authMethod),
    subscription: text(subscriptionType),
  };
}

import { existsSync, readFileSync, realpathSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { spawnInGroup } from "../../../base/process-group";
import { isPlainObject } from "../../../common/checks";
import type { McpServerSpec } from "../../agent/turns/provider-adapter";
import type { LineTransport } from "../line-transport";
import { type AcpTurn, openAcp, type SessionSetup } from "./acp-client";
import { driveAgent } from "./acp-lanes";
import { cursorShellRefusals } from "./acp-shell-notice";

const CLAUDE_ACP_PACKAGE = "@agentclientprotocol/claude-agent-acp";
export const CLAUDE_ACP_PINNED_VERSION = "0.83.0";
/** What the user has to install. */
export const CLAUDE_ACP_RELEASE = `${CLAUDE_ACP_PACKAGE}@${CLAUDE_ACP_PINNED_VERSION}`;

/**
 * In other turns than Plan, the agent would make a plan of its own accord, and end with that: nobody
 * can let it go on.
 */
const PLAN_TOOLS = ["EnterPlanMode", "ExitPlanMode"];

/**
 * The agent's own tools, as far as they ask before they change anything and end with the turn. Others
 * make working trees in the project, wake the agent up when nobody listens any more, or write to the
 * user's other sessions, and new versions bring new ones. Some names are those of older versions.
 * The tool for notebooks doesn't say which one it would change, so that it could only be refused.
 */
const OWN_TOOLS = [
  "Read",
  "Glob",
  "Grep",
  "Bash",
  "PowerShell",
  "Edit",
  "Write",
  "WebFetch",
  "WebSearch",
  "Skill",
  "Agent",
  "Task",
  "ToolSearch",
  "WaitForMcpServers",
  "TodoWrite",
  "TaskCreate",
  "TaskGet",
  "TaskList",
  "TaskUpdate",
  ...PLAN_TOOLS,
];

/**
 * It would not ask for these either: a sub-agent whose changes stay in a copy of the project, and
 * notes that the user's own sessions would take for their memory.
 */
const REFUSED_USES = ["Agent(isolation:worktree)", "Edit(~/.claude/projects/**)"];

/**
 * Only the tool servers that come with the session, and none of the settings files: hooks in a
 * project that was only looked at would run, and rules of the user would let the agent write in an
 * Ask turn.
 */
const CLAUDE_ACP_SESSION_META = { strictMcpConfig: true, settingSources: [], tools: OWN_TOOLS };

/**
 * The agent takes `git status` and the like for harmless, but git runs the programs that a project's
 * settings name: such a command needs the same permission as every other.
 */
const ASKED_USES = ["Bash(git:*)", "PowerShell(git:*)"];

/**
 * By itself the agent reads in its folder without asking. Where the policy forbids it, and for Dozo
 * Zodod, it has to ask, and does without what could show it any file: Vantor's own tools find things
 * for it.
 */
const UNGUARDED_TOOLS = ["Grep"];

/** For many commands that only look, such as `ps aux`, it never asks. */
const SHELLS = ["Bash", "PowerShell"];

function sessionSetup({ mode, mcpServers, permission }: AcpTurn): SessionSetup {
  const { servers, env } = withoutSecrets(mcpServers);
  const hasToAsk = permission.safeguardEnabled || !permission.readAllowed;
  const disallowedTools = [
    ...REFUSED_USES,
    ...(mode === "plan" ? [] : PLAN_TOOLS),
    ...(hasToAsk ? UNGUARDED_TOOLS : []),
    ...(hasToAsk || cursorShellRefusals(permission).length > 0 ? SHELLS : []),
  ];
  const settings = { permissions: { ask: [...ASKED_USES, ...(hasToAsk ? ["Read"] : [])] } };
  const options = { ...CLAUDE_ACP_SESSION_META, disallowedTools, env, settings };
  return { mcpServers: servers, _meta: { claudeCode: { options } } };
}

/**
 * The adapter hands the servers to Claude Code on its command line, which every user of the machine
 * can read. What is secret in them goes into its environment, and only the names to the servers.
 */
function withoutSecrets(mcpServers: readonly McpServerSpec[]) {
  const env: Record<string, string> = {};
  const named = (values: Record<string, string>) =>
    Object.fromEntries(
      Object.entries(values).map(([key, value]) => {
        const name = `VANTOR_TOOLS_${Object.keys(env).length}`;
        env[name] = value;
        return [key, `\${${name}}`];
      }),
    );
  const servers = mcpServers.map((server) =>
    "type" in server
      ? { ...server, headers: named(server.headers) }
      : { ...server, env: named(server.env) },
  );
  return { servers, env };
}

/** How the program is started that translates between Claude Code and the Agent Client Protocol. */
interface AdapterLaunch {
  file: string;
  args: string[];
}

export interface AdapterPlace {
  /** Where Vantor's own packages and its other files are installed. */
  appFolder: string;
  resourcesFolder: string;
  /** Runs a script of ours. Without it only a program of its own is found. */
  applicationExecutable?: string;
  home: string | undefined;
  searchPath: string;
}

export function discoverClaudeAcp(place: AdapterPlace): AdapterLaunch | null {
  const { appFolder, resourcesFolder, applicationExecutable, home, searchPath } = place;
  const script = join(appFolder, "node_modules", CLAUDE_ACP_PACKAGE, "dist", "index.js");
  if (applicationExecutable && existsSync(script)) {
    return { file: applicationExecutable, args: [script] };
  }

  const name = process.platform === "win32" ? "claude-agent-acp.cmd" : "claude-agent-acp";
  const folders = [
    join(resourcesFolder, "acp-adapters", "claude", "node_modules", ".bin"),
    join(appFolder, "node_modules", ".bin"),
    ...(home ? [join(home, ".local", "bin")] : []),
    ...searchPath.split(delimiter).filter(Boolean),
  ];
  const file = folders.map((folder) => join(folder, name)).find(existsSync);
  return file === undefined ? null : { file, args: [] };
}

const MANIFEST_FOLDERS = 6;

/**
 * True for the one version that is known to keep the user's own tool servers out of a session: an
 * agent could take one of them for Vantor's.
 */
export function claudeAdapterIsolated({ file, args }: AdapterLaunch): boolean {
  const script = args.find((arg) => /claude-agent-acp[\\/]dist[\\/]/.test(arg)) ?? file;
  let folder = dirname(realPath(script));
  for (let count = 0; count < MANIFEST_FOLDERS; count += 1) {
    const manifest = readManifest(join(folder, "package.json"));
    if (manifest === "broken") return false;
    if (manifest?.name === CLAUDE_ACP_PACKAGE) {
      return manifest.version === CLAUDE_ACP_PINNED_VERSION;
    }
    folder = dirname(folder);
  }
  return false;
}

function readManifest(path: string): Record<string, unknown> | "broken" | undefined {
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch {
    return undefined;
  }
  try {
    const manifest: unknown = JSON.parse(text);
    return isPlainObject(manifest) ? manifest : {};
  } catch {
    return "broken";
  }
}

function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

/** Claude Code in the form that the client for ACP agents drives. */
function openClaudeAcp(transport: LineTransport) {
  return openAcp(transport, {
    providerName: "Claude ACP",
    authMethodId: null,
    resolveModel: resolveClaudeModel,
    modelMethod: "config_option",
    streamText: true,
    requireHttpMcpCapability: true,
    resumeSessions: true,
    sessionMode: "default",
    mentionNote: "Files named with an @ are only mentioned: read those that you need.",
    planFile: /[\\/]\.claude[\\/]plans[\\/][^\\/]+\.md$/,
    sessionSetup,
  });
}

/** The offered model with the shortest name that holds the chosen one, such as "opus". */
function resolveClaudeModel(requested: string, advertised: readonly string[]): string | null {
  if (advertised.length === 0 || advertised.includes(requested)) return requested;
  const holding = advertised.filter((id) => id.toLowerCase().includes(requested.toLowerCase()));
  return holding.reduce<string | null>(
    (best, id) => (best !== null && best.length <= id.length ? best : id),
    null,
  );
}

export function openClaudeAcpProcess(
  { file, args }: AdapterLaunch,
  { cwd, env }: { cwd: string; env: Record<string, string> },
) {
  return driveAgent(spawnInGroup(file, args, { cwd, env, stdio: "pipe" }), openClaudeAcp);
}

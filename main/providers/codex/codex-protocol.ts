import { basename, dirname } from "node:path";
import { isPlainObject } from "../../../common/checks";
import { parsedObject } from "../../../common/json";
import { isEffortId, isModelId } from "../../../common/model-ids";
import type { McpServerSpec, McpToolDescriptor } from "../../agent/turns/provider-adapter";

export type Params = Record<string, unknown>;

/** One line of the Codex app-server: JSON, with the members of JSON-RPC but for its version. */
type ServerLine =
  | { kind: "reply"; id: number; result: unknown }
  | { kind: "failure"; id: number }
  | { kind: "request"; id: number; method: string; params: Params }
  | { kind: "notification"; method: string; params: Params };

/** Nothing for a line that is none of these. */
export function parseServerLine(line: string): ServerLine | undefined {
  const message = parsedObject(line);
  if (!message) return undefined;
  const { id, method, result } = message;
  if (typeof id === "number" && "error" in message) return { kind: "failure", id };
  if (typeof id === "number" && "result" in message) return { kind: "reply", id, result };
  if (typeof method !== "string") return undefined;
  const params = isPlainObject(message.params) ? message.params : {};
  return typeof id === "number"
    ? { kind: "request", id, method, params }
    : { kind: "notification", method, params };
}

/** The id of what stands under a key, such as that of a `thread` or a `turn`. */
export function nestedId(value: unknown, key: "thread" | "turn"): string | undefined {
  const inner = isPlainObject(value) ? value[key] : undefined;
  return isPlainObject(inner) && isCodexId(inner.id) ? inner.id : undefined;
}

export function isCodexId(value: unknown): value is string {
  return typeof value === "string" && /^[^\0\n]{1,200}$/.test(value);
}

const ACTIVITY_METHODS = [
  "item/started",
  "item/completed",
  "turn/plan/updated",
  "error",
  "item/fileChange/requestApproval",
  "applyPatchApproval",
  "item/commandExecution/requestApproval",
  "execCommandApproval",
];

/** Notifications that tell the user how the work goes. */
export function isActivityMethod(method: string): boolean {
  return ACTIVITY_METHODS.includes(method);
}

type Sandbox = "workspace-write" | "read-only";

/** What a thread is opened with. A turn can't change it. */
export interface ThreadPlace {
  cwd: string;
  mcpServers: readonly McpServerSpec[];
  /** Beside the working folder. */
  extraRoots: readonly string[];
  subagentsAllowed: boolean;
}

/**
 * Always with a sandbox that can't write, since a thread that can makes Codex trust the project: it
 * would then start the tool servers that the project's own files name. Each turn brings its own.
 */
export function threadParams(place: ThreadPlace, model: string | null): Params {
  const { cwd, mcpServers, extraRoots, subagentsAllowed } = place;
  const servers = codexMcpConfig(mcpServers);
  return {
    cwd,
    approvalPolicy: "on-request",
    sandbox: "read-only",
    runtimeWorkspaceRoots: foldersOf(cwd, extraRoots),
    config: {
      "agents.enabled": subagentsAllowed,
      "features.multi_agent": subagentsAllowed,
      ...(servers && { mcp_servers: servers }),
    },
    ...(isModelId(model) && { model }),
  };
}

/**
 * With a single file among them, as a project's blueprint is, Codex can't delete anything: it gets the
 * file's folder. It asks for each change, and Vantor allows only those of the file itself. Folders can be
 * called like a file, so what counts is where they lie.
 */
function foldersOf(cwd: string, extraRoots: readonly string[]): string[] {
  const folders = extraRoots.map((root) => {
    const parent = dirname(root);
    return basename(parent) === "blueprints" ? parent : root;
  });
  return [...new Set([cwd, ...folders])];
}

export const STARTUP_LIMIT_S = 20;
/** Longer than the longest that a tool waits for the user, or for a database. */
const TOOL_LIMIT_S = 420;

function codexMcpConfig(servers: readonly McpServerSpec[]): Params | undefined {
  const entries = new Map<string, Params>();
  for (const server of servers) {
    if (!("command" in server) || !server.name || !server.command) continue;
    if (entries.has(server.name)) continue;
    entries.set(server.name, {
      command: server.command,
      args: [...server.args],
      env: { ...server.env },
      startup_timeout_sec: STARTUP_LIMIT_S,
      // Codex would wait two seconds, and then begin without the tools to read a file.
      required: true,
      tool_timeout_sec: TOOL_LIMIT_S,
      // Vantor's tools ask the user themselves where that is needed. Nobody could answer Codex.
      default_tools_approval_mode: "approve",
    });
  }
  return entries.size > 0 ? Object.fromEntries(entries) : undefined;
}

interface TurnPlace {
  threadId: string;
  prompt: string;
  /** Paths of those that the user has attached. */
  pictures: readonly string[];
  cwd: string;
  sandbox: Sandbox;
  extraRoots: readonly string[];
  model: string | null;
  effort: string | null;
}

/**
 * Codex has to ask for each change, since only Vantor knows what is protected, and which turn runs
 * by then: a script that the agent has left running goes on with the rights of the turn it began in.
 */
export function turnStartParams(turn: TurnPlace): Params {
  const { threadId, prompt, pictures, cwd, sandbox, extraRoots, model, effort } = turn;
  return {
    threadId,
    input: [
      { type: "text", text: prompt },
      // Codex has no tool to look at them by itself.
      ...pictures.map((path) => ({ type: "localImage", path })),
    ],
    cwd,
    approvalPolicy: "untrusted",
    ...(isModelId(model) && { model }),
    ...(isEffortId(effort) && { effort }),
    sandboxPolicy:
      sandbox === "workspace-write"
        ? {
            type: "workspaceWrite",
            networkAccess: false,
            writableRoots: foldersOf(cwd, extraRoots),
            // Codex would add them unasked.
            excludeSlashTmp: true,
            excludeTmpdirEnvVar: true,
          }
        : { type: "readOnly", networkAccess: false },
  };
}

export const EXTERNAL_TOOLS = "vantor-external";
const EXTERNAL_TOOL_NAMES = ["vantor_mcp", "vantor_mcp_file_upload"];
const MAX_DESCRIPTION_LENGTH = 32 * 1024;

export function isExternalToolName(name: unknown): name is string {
  return EXTERNAL_TOOL_NAMES.includes(name as string);
}

/** The tools of outside servers, which Codex calls through Vantor. */
export function externalMcpDynamicTools(tools: readonly McpToolDescriptor[]): Params[] {
  const offered = EXTERNAL_TOOL_NAMES.flatMap(
    (name) => tools.find((tool) => tool.name === name) ?? [],
  );
  if (offered.length === 0) return [];
  return [
    {
      type: "namespace",
      name: EXTERNAL_TOOLS,
      description: "Vantor-authorized external MCP tools.",
      tools: offered.map(({ name, description, inputSchema }) => ({
        type: "function",
        name,
        description: (description || name).slice(0, MAX_DESCRIPTION_LENGTH),
        inputSchema: isPlainObject(inputSchema)
          ? inputSchema
          : { type: "object", additionalProperties: true },
      })),
    },
  ];
}

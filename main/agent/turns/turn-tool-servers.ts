import {
  GIT_TOOL_NAMES,
  MEMORY_TOOL_NAMES,
  WORKSPACE_EXTERNAL_WRITE_TOOL_NAME,
  WORKSPACE_MOVE_TOOL_NAME,
  WORKSPACE_TOOL_NAMES,
} from "../../../common/workspace-tools";
import { sharedPlaces } from "../documents/vantor-folder";
import type { AgentHostInputs, McpTurnSession, WorkspaceServerOptions } from "./agent-host-inputs";
import type { Turn } from "./conversation-lanes";
import type { McpServerSpec } from "./provider-adapter";
import { type ApprovalTitles, uniqueRoots } from "./provider-permissions";
import type { PreparedTurn } from "./turn-preparation";

interface WorkspaceServerRequest {
  turn: Turn;
  prepared: PreparedTurn;
  /** The agent's own permissions, to which its tools are kept as well. */
  readAllowed: boolean;
  editAllowed: boolean;
  /** ACP agents get a name of their own for each turn, and name the turn to the browser by its job. */
  acp: boolean;
  moves: boolean;
}

/** The server with Vantor's workspace tools, or none when the turn may not read. */
export function workspaceServers(
  input: AgentHostInputs,
  { turn, prepared, readAllowed, editAllowed, acp, moves }: WorkspaceServerRequest,
): McpServerSpec[] {
  const { userDataRoot, workspaceServer } = input;
  const { project, access, readOnlyRoots, workspaceRoots, identity } = prepared;
  if (!workspaceServer || !project || !readAllowed) return [];
  const { conversationId, mode, signal } = turn;
  const execute = mode === "execute";
  const { root, own, readable } = sharedPlaces(userDataRoot, project.path);
  const ownRoots = uniqueRoots([project.path], own);
  const mayWrite = execute && editAllowed && access?.writeAllowed === true;

  const roots = uniqueRoots(ownRoots, readOnlyRoots);
  const grant = {
    conversationId,
    jobId: turn.jobToken,
    mode,
    projectId: project.id,
    signal,
    projectRoots: uniqueRoots(
      [project.path],
      workspaceRoots.map(({ path }) => path),
    ),
    readableRoots: roots,
    writableRoots: mayWrite ? ownRoots : [],
  };
  turn.openTools = () => void turn.keep(input.turnGrants.begin(grant));
  const token = input.turnGrants.tokenFor(conversationId);
  const socket = (socketPath: string | null | undefined) =>
    socketPath ? { socketPath, token } : undefined;
  // Codex begins a new thread when anything in the server's launch has changed.
  const jobId = acp ? turn.jobToken : conversationId;

  const options: WorkspaceServerOptions = {
    roots,
    readable,
    namedFrom: [root],
    scriptPath: workspaceServer.scriptPath,
  };
  if (prepared.protectedPatterns) options.protectedPatterns = prepared.protectedPatterns;
  if (acp) options.serverName = identity.workspaceServer;
  const memoryTool = socket(input.memoryTool?.());
  if (memoryTool) options.memoryTool = memoryTool;
  const browser = socket(input.browserTool?.());
  if (browser) {
    const browserTurn = acp ? { conversationId, jobId } : { conversationId };
    options.browser = { ...browser, control: execute, turn: browserTurn };
  }
  const broker = execute ? socket(input.brokerTool?.()) : undefined;
  if (broker) options.broker = broker;
  if (mayWrite && moves) options.move = { writableRoots: ownRoots, conversationId, jobId };
  if (mayWrite) options.externalWrite = { conversationId, jobId };
  return workspaceServer.servers(options);
}

/** How an agent names a tool of a server when it asks for permission. */
type ToolTitle = (server: string, tool: string) => string;

export const claudeMcpTitle: ToolTitle = (server, tool) => `mcp__${server}__${tool}`;
export const cursorMcpTitle: ToolTitle = (server, tool) => `${server}-${tool}: ${tool}`;

const RETRIEVAL_TOOLS = [...WORKSPACE_TOOL_NAMES, ...GIT_TOOL_NAMES, ...MEMORY_TOOL_NAMES];

/** Which variable of the server's environment brings which tool. */
const MUTATION_TOOLS = {
  VANTOR_WORKSPACE_MOVE: WORKSPACE_MOVE_TOOL_NAME,
  VANTOR_WORKSPACE_EXTERNAL_WRITE: WORKSPACE_EXTERNAL_WRITE_TOOL_NAME,
  VANTOR_BROKER_SSH: "vantor_ssh",
  VANTOR_BROKER_QUERY: "vantor_query",
};

/**
 * The tools that the agent may use without asking. Those that change something still wait for
 * Vantor's own question to the user.
 */
export function approvalTitles(
  { browserTool }: AgentHostInputs,
  turn: Turn,
  servers: readonly McpServerSpec[],
  mcp: McpTurnSession | undefined,
  title: ToolTitle,
): ApprovalTitles {
  const [server] = servers;
  const titles = (tools: readonly string[]) =>
    server ? tools.map((tool) => title(server.name, tool)) : [];
  const hasBrowser = Boolean(browserTool?.());
  const environment = server && "env" in server ? server.env : {};
  const mutations = Object.entries(MUTATION_TOOLS).filter(([name]) => name in environment);
  const outside = mcp?.serverName;
  return {
    retrievalMcpTitles: titles([...RETRIEVAL_TOOLS, ...(hasBrowser ? ["vantor_browser"] : [])]),
    browserControlTitles: titles(
      hasBrowser && turn.mode === "execute" ? ["vantor_browser_control"] : [],
    ),
    workspaceMoveTitles: titles(mutations.map(([, tool]) => tool)),
    brokeredMcpToolTitles: outside
      ? (mcp.tools?.() ?? []).map((tool) => title(outside, tool.name))
      : [],
  };
}

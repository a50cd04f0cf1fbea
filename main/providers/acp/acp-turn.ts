import type { McpServerSpec, ProviderTurn } from "../../agent/turns/provider-adapter";
import {
  type ApprovalTitles,
  type CursorPermission,
  deniedClaudePermission,
} from "../../agent/turns/provider-permissions";
import { isVantorServerName } from "./acp-tool-names";

const NO_TITLES: ApprovalTitles = {
  retrievalMcpTitles: [],
  browserControlTitles: [],
  workspaceMoveTitles: [],
  brokeredMcpToolTitles: [],
};

/** What the agent of the turn may do; nothing when the turn doesn't say. */
function permissionOf({ permission }: ProviderTurn): CursorPermission {
  if (permission && "retrievalMcpTitles" in permission) return permission;
  return { ...deniedClaudePermission(), ...NO_TITLES, onSpoofedMcpTitle: () => undefined };
}

interface AgentTools {
  mcpServers: McpServerSpec[];
  permission: CursorPermission;
  /** The user's outside services are missing, which the agent should tell. */
  lacksServices: boolean;
}

/**
 * The turn's tool servers with the permission to use them. An agent that may also load servers of
 * the user's own could take one of those for Vantor's, and gets none.
 */
export function toolsForAgent(turn: ProviderTurn, isIsolated: boolean): AgentTools {
  const { mcpServers = [] } = turn;
  const permission = permissionOf(turn);
  if (isIsolated) return { mcpServers, permission, lacksServices: false };
  return {
    mcpServers: mcpServers.filter(({ name }) => !isVantorServerName(name)),
    permission: { ...permission, ...NO_TITLES },
    lacksServices: mcpServers.some(
      ({ name }) => isVantorServerName(name) && name.startsWith("vantor-external"),
    ),
  };
}

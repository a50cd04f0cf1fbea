import type { AgentNotice } from "../../../common/agent-events";
import type { McpToolAction } from "../../../common/mcp-connections";
import { MCP_READ_AUTO_LABEL } from "../../../common/mcp-policy-rows";

export const MCP_NOT_RUN = "MCP tool was not run.";
export const MCP_UNAVAILABLE = "MCP server is unavailable.";
/** The server had the call by then, and may have done what it asks for. Agents read it as unavailable. */
export const MCP_CONNECTION_LOST = "MCP server is unavailable: the connection was lost.";
export const MCP_VAULT_LOCKED = "Broker is locked. Unlock your Keyring to use connected MCP tools.";
export const MCP_RESULT_TOO_LARGE =
  "result_too_large: MCP result exceeds the 16000-byte limit and cannot be shortened. Narrow the request (fewer items or fields) and try again.";
export const MCP_RESOURCE_TOO_LARGE =
  "resource_too_large: MCP embedded text exceeds the 16000-byte result limit.";

export type McpRefusalCode =
  | "session_inactive"
  | "vault_locked"
  | "connection_not_authorized"
  | "policy_block"
  | "approval_denied"
  | "approval_open";

/** What holds a blocked tool back, so that the user can be told where to change it. */
export type McpBlockReason =
  | "disabled"
  | "changed"
  | "auto_read_off"
  | "mode"
  | "connection"
  | "unverified"
  | "organization"
  | "personal";

/** What the agent is told of a call that was refused. */
export function mcpRefusalText(
  code: McpRefusalCode,
  action: McpToolAction,
  reason?: McpBlockReason,
): string {
  return MCP_NOT_RUN + refusalDetail(code, action, reason);
}

function refusalDetail(code: McpRefusalCode, action: McpToolAction, reason?: McpBlockReason) {
  if (code === "policy_block") {
    if (reason) {
      const guidance = mcpBlockGuidance(reason, action);
      return ` ${guidance} Tell the user this, and do not retry or look for another way around it.`;
    }
    return action === "mcp.unknown"
      ? " Vantor blocks tools that are not classified. Classify it in Settings → MCP Connections → Tool Permissions."
      : " Vantor Broker policy blocks this action.";
  }
  if (code === "approval_denied") return " The approval request was declined.";
  if (code === "approval_open") {
    return " The user has not answered yet, and the approval card is still open in Vantor. Send the same request again to wait for the user's choice.";
  }
  if (code === "session_inactive") return " This MCP session is no longer active.";
  return "";
}

const UNCLASSIFIED =
  " Vantor has not been told this tool only reads data; you can mark it Read in Settings → MCP Connections → Tool Permissions.";

function mcpBlockGuidance(reason: McpBlockReason, action: McpToolAction): string {
  switch (reason) {
    case "auto_read_off":
      return `Vantor has checked that this tool only reads data, but it runs read tools without asking only when "${MCP_READ_AUTO_LABEL}" is turned on. Turn it on in Settings → Security → MCP.`;
    case "mode":
      return "This action can change data, so it only runs in Execute mode. Switch the chat to Execute mode to use it.";
    case "disabled":
      return "This tool is turned off. Turn it on in Settings → MCP Connections → Tool Permissions.";
    case "changed":
      return "This tool changed while it was waiting for approval, so it was stopped for safety. Try the request again.";
    case "unverified":
      return "Vantor could not verify the saved organization policy, so it blocks MCP tools until it can. Sign in to your Vantor account again, or contact your organization.";
  }
  if (action === "mcp.delete") {
    return "Delete and credential actions are always blocked in Vantor.";
  }
  const suffix = action === "mcp.unknown" ? UNCLASSIFIED : "";
  switch (reason) {
    case "organization":
      return `Your organization's Vantor policy blocks this kind of tool, and it can't be changed here.${suffix}`;
    case "connection":
      return `This connection's policy blocks this kind of tool. Change it in Settings → MCP Connections.${suffix}`;
    case "personal":
      return `Your Vantor settings block this kind of tool. Change it in Settings → Security → MCP.${suffix}`;
  }
}

/** For the user, beside the chat. */
export function mcpBlockNotice(
  reason: McpBlockReason,
  action: McpToolAction,
  toolName: string,
  connection: string,
): AgentNotice {
  const settings = settingsPageFor(reason, action);
  return {
    title: `Vantor did not run ${toolName} on ${connection}`,
    text: mcpBlockGuidance(reason, action),
    ...(settings && { settings }),
  };
}

/** Where the user can lift the block. */
function settingsPageFor(reason: McpBlockReason, action: McpToolAction): AgentNotice["settings"] {
  switch (reason) {
    case "disabled":
    case "connection":
      return "mcp";
    case "auto_read_off":
      return "security";
    case "unverified":
      return "account";
    case "personal":
      return action === "mcp.delete" ? undefined : "security";
    case "organization":
      // The user may still tell that the tool only reads.
      return action === "mcp.unknown" ? "mcp" : undefined;
    default:
      return undefined;
  }
}

export interface McpWithheldReason {
  ruleId: string;
  fieldPath: string;
}

/** The agent must not take a withheld answer for a call that never ran. */
export function mcpWithheldText(
  action: McpToolAction,
  reasons: readonly McpWithheldReason[] = [],
): string {
  const shown = reasons.slice(0, 3).map(({ ruleId, fieldPath }) => `${ruleId} at ${fieldPath}`);
  const list = shown.length > 0 ? ` (${shown.join("; ")})` : "";
  const text = `MCP result was blocked by Dozo Zodod${list}.`;
  return action === "mcp.read" ? text : `${text} ${HAS_RUN}`;
}

const HAS_RUN =
  "The tool ran and its action may have completed; verify with a read-only call before retrying.";

/** Of calls whose answer came too late or not at all, or was too long. */
const LOST_ANSWERS = [
  "Cancelled",
  MCP_CONNECTION_LOST,
  MCP_RESULT_TOO_LARGE,
  MCP_RESOURCE_TOO_LARGE,
];

/** What the agent is told of a call that has failed. It must not create the same thing again. */
export function mcpFailureText(action: McpToolAction, text: string): string {
  const shown = text === MCP_CONNECTION_LOST ? MCP_UNAVAILABLE : text;
  const isHarmless = action === "mcp.read" || !LOST_ANSWERS.includes(text);
  return isHarmless ? shown : `${shown.replace(/\.?$/, ".")} ${HAS_RUN}`;
}

/** An agent's own words for a server that it doesn't find, as in `search failed: unknown MCP server "x"`. */
const UNKNOWN_SERVER =
  /(?:[a-z][\w./-]{0,40} failed: ?)?unknown MCP server(?: ?(?:'[^'\r\n]{1,200}'|"[^"\r\n]{1,200}"))?/gi;

/** While the keyring is locked, a server that is "unknown" is really locked away. */
export function normalizeLockedMcpText(text: string): string {
  const normalized = text.replace(UNKNOWN_SERVER, MCP_VAULT_LOCKED);
  if (normalized !== text) {
    console.warn(
      "An agent missed its MCP servers while the keyring was locked:",
      text.slice(0, 300),
    );
  }
  return normalized;
}

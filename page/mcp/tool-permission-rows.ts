/*
 * Works out what the policy means for each tool of a connection and puts it into words for the
 * settings. It starts with mcpToolRows, which joins each tool with the decision that holds for it
 * and where that came from; captions, effective texts, filters and counts all read those rows. The
 * connection's own policy is not part of a row and is passed in where it matters. Nothing here
 * touches the page or keeps state, so rows must be made again when tools or policy change.
 */
import type {
  McpConnectionPolicy,
  McpToolAction,
  McpToolResetResult,
  McpToolSummary,
} from "../../common/mcp-connections";
import {
  MCP_READ_AUTO_LABEL,
  type McpPolicyRow,
  resolvedMcpPolicyRows,
} from "../../common/mcp-policy-rows";
import type { SecurityPolicyView } from "../../common/security-policy";
import type { InlineNoticeSpec } from "../shell/notices";

/** A tool with what the Global Policy says about its kind. */
export type McpToolRow = McpToolSummary & Pick<McpPolicyRow, "decision" | "source">;

export const MCP_TOOLS_NOTE =
  "Turn a tool off to hide it from the agent. An enabled tool is only discoverable: every call still follows your Global Policy and may ask for approval. A server cannot make a tool Read. Only your own choice here can, or Vantor's automatic Read for verified connections when it is turned on in Vantor Security. Plan and Ask run only tools that are Read.";

/**
 * Stands in the select for "not classified by the user"; it is no action and must not be taken for
 * one.
 */
export const MCP_TOOL_AUTOMATIC_VALUE = "automatic";

/** How a tool can be classified. */
export const MCP_TOOL_CHOICES = [
  [MCP_TOOL_AUTOMATIC_VALUE, "Let Vantor decide"],
  ["mcp.read", "Read: set by you"],
  ["mcp.write", "Write: set by you"],
  ["mcp.delete", "Delete: set by you"],
  ["mcp.unknown", "Manual: Unknown"],
] as const;

export const MCP_TOOL_FILTERS = [
  ["all", "All"],
  ["mcp.unknown", "Unknown"],
  ["mcp.read", "Read"],
  ["mcp.write", "Write"],
  ["mcp.delete", "Delete"],
  ["disabled", "Disabled"],
  ["blocked", "Blocked by policy"],
] as const;

/**
 * Ties each action to its word and to its field in the connection policy. The satisfies clause
 * makes the type check fail when an action has no entry.
 */
const KINDS = {
  "mcp.read": { name: "Read", field: "read" },
  "mcp.write": { name: "Write", field: "write" },
  "mcp.delete": { name: "Delete", field: "delete" },
  "mcp.unknown": { name: "Unknown", field: "unknown" },
} as const satisfies Record<McpToolAction, unknown>;

/**
 * Names who made the decision. "Unavailable" has no entry here, so that source must be dealt with
 * before this is looked up.
 */
const ATTRIBUTIONS = {
  "Team Policy": " (organization)",
  Personal: " (your setting)",
  Default: "",
} as const;

export function mcpToolRows(
  tools: readonly McpToolSummary[],
  policy: SecurityPolicyView | null,
): McpToolRow[] {
  const rules = new Map(resolvedMcpPolicyRows(policy).map((rule) => [rule.actionId, rule]));
  // The place in the list is the rank: Allow 0, Ask 1, Block 2. A missing rule counts as Block, so
  // a gap never makes a tool freer.
  const strictness = (id: McpPolicyRow["actionId"]) =>
    ["Allow", "Ask", "Block"].indexOf(rules.get(id)?.decision ?? "Block");
  return tools.map((tool) => {
    // Each call is also one to an outside server, and the stricter rule holds.
    const isFreer = strictness(tool.action) < strictness("mcp.external");
    // A read at Allow (0) under outside servers at Ask (1) takes Ask and its source. A write at
    // Ask under Allow keeps its own rule, and so does a tie. Without any rule the tool is blocked
    // with the source "Unavailable".
    const { decision = "Block", source = "Unavailable" } =
      rules.get(isFreer ? "mcp.external" : tool.action) ?? {};
    return { ...tool, decision, source };
  });
}

/** How the tool came to its kind, where that needs a word. */
export function mcpToolCaption(row: McpToolRow): string {
  const { action } = row;
  // The first case that applies wins, so the order counts. A lost Read comes before all else,
  // because such a tool can still be marked as classified by the user.
  if (row.readNeedsReapproval) {
    return "Your Read no longer applies because the tool or its server changed. Choose Read again to approve it, or Let Vantor decide.";
  }
  if (row.pending) {
    return `Waiting for Vantor to check this connection again. Treated as ${KINDS[action].name} until then.`;
  }
  if (row.classifiedByUser) {
    if (action === "mcp.read") {
      // Being set to Read is not enough to run unasked: the row's decision may be stricter,
      // through the read rule or the one for outside servers.
      return row.decision === "Allow"
        ? "Read, set by you: runs without asking in every mode until the tool or its server changes."
        : "Read, set by you, until the tool or its server changes.";
    }
    return action === "mcp.unknown"
      ? "Set by you as Unknown: Vantor will not make it an automatic Read. Choose Let Vantor decide to undo."
      : "";
  }
  if (row.automaticRead) {
    return `Automatic read: runs without asking only while this connection is verified, Dozo Zodod is on and "${MCP_READ_AUTO_LABEL}" is on.`;
  }
  return row.automaticReadAvailable
    ? `Vantor has checked that this tool only reads data. It becomes an automatic read once "${MCP_READ_AUTO_LABEL}" is on in Vantor Security.`
    : "";
}

/** What becomes of a call, and who has decided that. */
export function mcpToolEffective(row: McpToolRow, connectionPolicy: McpConnectionPolicy): string {
  const { action, source } = row;
  // A tool that is off is reported as such whatever the policy says, and a missing policy comes
  // before the connection's own setting.
  if (!row.enabled) return "Effective: off, not offered to the agent";
  if (source === "Unavailable") return "Effective: Block (policy unavailable)";

  const own = connectionPolicy[KINDS[action].field];
  // The connection's setting counts only where it is stricter than the row's decision. Block over
  // Ask gives "Block (this connection)"; ask over Block changes nothing, and ask over Ask keeps
  // the policy as the source.
  const isTightened =
    (own === "block" && row.decision !== "Block") || (own === "ask" && row.decision === "Allow");
  const tightened = own === "block" ? "Block" : "Ask";
  const decision = isTightened ? tightened : row.decision;
  const attribution = isTightened ? " (this connection)" : ATTRIBUTIONS[source];
  // The addition about Execute mode is for calls that can run but are no reads. A blocked call
  // runs in no mode, so it needs no such word.
  const isForEveryMode = action === "mcp.read" || decision === "Block";
  return `Effective: ${decision}${attribution}${isForEveryMode ? "" : " · Execute mode only"}`;
}

export function mcpToolSelectValue({ action, classifiedByUser }: McpToolRow): string {
  return classifiedByUser ? action : MCP_TOOL_AUTOMATIC_VALUE;
}

/**
 * Puts each tool into exactly one bucket. Being off outweighs the kind, so the counts of the
 * buckets add up to the number of tools.
 */
const mcpToolBucket = ({ enabled, action }: McpToolRow) => (enabled ? action : "disabled");

/**
 * Looks at the policy's decision alone; a tool blocked by its connection's own setting is not
 * counted. It cuts across the buckets, so a blocked delete is also a Delete.
 */
const mcpToolBlockedByPolicy = ({ enabled, decision, source }: McpToolRow) =>
  enabled && decision === "Block" && source !== "Unavailable";

export function filterMcpToolRows(
  rows: readonly McpToolRow[],
  query: string,
  filter: string,
): McpToolRow[] {
  const wanted = query.trim().toLowerCase();
  return rows.filter((row) => {
    if (!row.name.toLowerCase().includes(wanted)) return false;
    // Asked before the buckets, since "blocked" is none of them. Any other filter must be "all" or
    // the exact name of a bucket.
    if (filter === "blocked") return mcpToolBlockedByPolicy(row);
    return filter === "all" || filter === mcpToolBucket(row);
  });
}

/** What stands at the head of a list of tools. */
export function mcpToolCountChips(rows: readonly McpToolRow[]): string[] {
  // No tools give no chips, rather than a row of zeros.
  if (rows.length === 0) return [];
  const countOf = (bucket: string) => rows.filter((row) => mcpToolBucket(row) === bucket).length;
  // Shown only when some tool is off, whereas the other counts appear even at 0.
  const disabled = countOf("disabled");
  return [
    `${countOf("mcp.read")} Read`,
    `${countOf("mcp.write")} Write`,
    `${countOf("mcp.delete")} Delete`,
    `${countOf("mcp.unknown")} Unknown`,
    ...(disabled > 0 ? [`${disabled} Disabled`] : []),
    `${rows.filter(mcpToolBlockedByPolicy).length} blocked by policy`,
  ];
}

/** What the user has decided here and can give back to Vantor. */
interface McpResetScope {
  tools: number;
  policy: boolean;
}

/**
 * Tools that were turned off are not counted, as being off is no classification. Every value of
 * the connection policy is read as a mode, so a field holding anything else would count as a
 * decision of the user.
 */
export function mcpResetScope(
  rows: readonly McpToolRow[],
  connectionPolicy: McpConnectionPolicy,
): McpResetScope {
  return {
    tools: rows.filter(({ classifiedByUser }) => classifiedByUser).length,
    policy: Object.values(connectionPolicy).some((mode) => mode !== "inherit"),
  };
}

/**
 * Names only what there is to reset. Two tools and a changed policy give "2 tool classifications
 * and this connection's approval policy". It expects at least one of the two, otherwise the
 * sentence has no object.
 */
export function mcpResetConfirmation({ tools, policy }: McpResetScope): string {
  const parts = [
    ...(tools > 0 ? [`${tools} tool classification${tools === 1 ? "" : "s"}`] : []),
    ...(policy ? ["this connection's approval policy"] : []),
  ];
  return `Reset ${parts.join(" and ")} to Vantor's defaults? Tools you turned off stay off, and your Global Policy is not changed.`;
}

/**
 * Only a finished recheck is a success. In the other cases the reset is saved but the tools still
 * wait for their classification, so both are warnings, and any value but "pending" is told as a
 * failed check.
 */
export function mcpResetOutcomeText(recheck: McpToolResetResult["recheck"]): InlineNoticeSpec {
  if (recheck === "rechecked") {
    return {
      variant: "success",
      title: "Reset to Vantor's defaults",
      description:
        "Vantor checked the connection again and decided the tool classifications. Restart the active agent session to apply it.",
    };
  }
  const later = "Until then they are no less restricted than before.";
  return recheck === "pending"
    ? {
        variant: "warning",
        title: "Reset saved, waiting for a check",
        description: `Vantor will decide these tools when it next checks this connection, at the latest when an agent session starts. ${later}`,
      }
    : {
        variant: "warning",
        title: "Reset saved, but the connection could not be checked",
        description: `Vantor will decide these tools the next time it can reach this connection. ${later} Check the connection status above.`,
      };
}

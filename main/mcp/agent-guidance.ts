import { providerSupportsExternalMcp } from "../../common/mcp-services";
import { approvalPreview } from "../security/approval-text";
import type { McpAttachmentFailure } from "./attachments";
import type { McpConnectionRecord } from "./connection-record";
import { type McpListContext, mcpReadiness, mcpRuntimeName } from "./readiness";
import { uploadProfileFor } from "./upload/upload-profiles";

/** What became of the connections in this turn. */
interface TurnAttachments {
  attached: { has(connectionId: string): boolean };
  failures: readonly McpAttachmentFailure[];
}

/** Tells an agent which connections there are, and how it may reach them. */
export function formatMcpGuidance(
  records: readonly McpConnectionRecord[],
  context: McpListContext,
  turn?: TurnAttachments,
): string {
  if (records.length === 0) return "";
  const isSupported = providerSupportsExternalMcp(context.provider);
  const lines = [
    "Vantor MCP connections (configured aliases, current provider exposure):",
    ...records.map((record) => describeConnection(record, context, turn)),
    ...(context.external === "ask"
      ? [
          "External communication is set to Ask: every vantor_mcp tool call, including reads, needs Broker approval before it runs. Make the call and wait for the user to decide; do not treat a connection as blocked.",
        ]
      : []),
    isSupported
      ? "Connected services are reachable only through the vantor_mcp tool, using the aliases above. Any other MCP server or tool you may see is not available; do not call it."
      : `The selected provider (${context.provider ?? "(none)"}) does not receive Vantor-configured external MCP servers. It may expose provider-native MCP connections under different names; do not treat those names as Vantor aliases or claim a configured alias is callable.`,
    ...(isSupported ? uploadGuidance(records, context, turn) : []),
    "@mentions are file references. MCP aliases name tool namespaces; an @alias does not invoke an MCP connection.",
  ];
  return `${lines.join("\n")}\n\n`;
}

function describeConnection(
  record: McpConnectionRecord,
  context: McpListContext,
  turn: TurnAttachments | undefined,
): string {
  const name = `- ${mcpRuntimeName(record)}`;
  // The alias of a server that was added by hand is none that the user knows.
  const given =
    record.serviceId === null ? `; the user calls it ${approvalPreview(record.name)}` : "";
  const { readinessState, readinessMessage, runtimeReady } = mcpReadiness(record, context);
  if (!turn || !runtimeReady || turn.attached.has(record.id)) {
    return `${name}: ${readinessState} — ${readinessMessage}${given}`;
  }
  const failure = turn.failures.find(({ connectionId }) => connectionId === record.id);
  const cause = failure ? `attachment failed during ${failure.phase}` : "not attached to this turn";
  return `${name}: unavailable — ${cause}; persisted connection remains ready${given}`;
}

function uploadGuidance(
  records: readonly McpConnectionRecord[],
  context: McpListContext,
  turn: TurnAttachments | undefined,
): string[] {
  const lines = records
    .filter((record) => mcpReadiness(record, context).runtimeReady)
    .filter((record) => !turn || turn.attached.has(record.id))
    .flatMap(describeUploads);
  if (lines.length === 0) return [];
  return [
    'File uploads (the one exception to "only through vantor_mcp"): to send a local file to a connected service, call the vantor_mcp_file_upload tool, not vantor_mcp. Pass connection_alias, prepare_tool_name, file_path (the exact local path), content_type and arguments for the prepare tool. Vantor reads the file, asks the user to approve it, uploads the bytes itself and returns the result. Never put file content in tool arguments (no base64), never call a prepare tool through vantor_mcp, and never try to PUT the file yourself.',
    ...lines,
  ];
}

function describeUploads(record: McpConnectionRecord): string[] {
  const { prepareTools = [], agentGuidance = {} } = uploadProfileFor(record.serviceId) ?? {};
  const tools = prepareTools.filter((tool) =>
    record.toolCatalog.some(({ name, enabled }) => name === tool && enabled),
  );
  if (tools.length === 0) return [];
  const details = tools.flatMap((tool) =>
    agentGuidance[tool] ? [` ${tool} ${agentGuidance[tool]}`] : [],
  );
  return [
    `- ${mcpRuntimeName(record)}: prepare_tool_name ${tools.join(" or ")}.${details.join("")} Vantor fills in the size, content type and file name.`,
  ];
}

/*
 * Builds the view of a stored connection that the settings pages get. Stored fields are copied,
 * readiness is worked out from the record and the context, and each tool's action is recalculated
 * instead of taken from the catalog. Of a command only the program's file name is given, and of a
 * credential its name and whether it is available.
 */
import type { McpConnectionSummary, McpToolSummary } from "../../common/mcp-connections";
import { providerSupportsExternalMcp } from "../../common/mcp-services";
import type { McpConnectionRecord, McpToolCatalogEntry } from "./connection-record";
import { type McpListContext, mcpReadiness, mcpRuntimeName } from "./readiness";
import { type McpServerIdentity, mcpServerIdentity } from "./tools/server-identity";
import {
  automaticReadNeedsOnlyOptIn,
  effectiveMcpToolAction,
  type McpAutoReadState,
  mcpUserReadIsStale,
} from "./tools/tool-action";

/** What the settings pages see of a connection: no argument of its command, and no credential. */
export function summarizeMcp(
  record: McpConnectionRecord,
  context: McpListContext,
): McpConnectionSummary {
  const { id, name, transport, enabled, projectId, tokenName, url, serviceId } = record;
  const { nickname, alias, allProjects, scopes, scopesSelected, authState, lastError } = record;
  const credentialReady = context.credentialAvailable(tokenName);
  // Worked out once for all tools of the record.
  const server = mcpServerIdentity(record);
  // The command's name is what follows the last slash or backslash: "/usr/bin/node" gives "node",
  // and no command gives null. Without an active project projectVisible is false, even for a
  // connection of all projects.
  return {
    id,
    name,
    transport,
    enabled,
    projectId,
    tokenName,
    commandName: record.command?.[0]?.split(/[/\\]/).at(-1) || null,
    url,
    serviceId,
    nickname,
    alias,
    allProjects,
    scopes,
    scopesSelected,
    authState,
    lastError,
    credentialReady,
    ...mcpReadiness(record, context),
    agentVisibleName: mcpRuntimeName(record),
    projectVisible:
      context.activeProjectId !== null && (allProjects || projectId === context.activeProjectId),
    credentialPresent: credentialReady,
    currentProvider: context.provider,
    providerSupportsExternalMcp: providerSupportsExternalMcp(context.provider),
    lastCheckedAt: record.lastCheckedAt ?? null,
    discoveredToolCount: record.discoveredToolCount ?? 0,
    tools: record.toolCatalog.map((entry) => summarizeTool(entry, server, context.autoRead)),
    connectionPolicy: record.policyOverrides,
  };
}

function summarizeTool(
  entry: McpToolCatalogEntry,
  server: McpServerIdentity,
  autoRead: McpAutoReadState,
): McpToolSummary {
  const action = effectiveMcpToolAction(entry, server, autoRead);
  const { name, enabled, actionOverridden, provenance, observed } = entry;
  // Taken from the effective action, which can be Read while the stored one is "mcp.unknown";
  // automaticRead marks such a difference.
  const isRead = action === "mcp.read";
  // The optional flags are present only when true. A tool is pending once it was observed but has
  // neither a provenance nor a choice by the user.
  return {
    name,
    action,
    enabled,
    classifiedByUser: actionOverridden === true,
    ...(isRead && entry.action !== "mcp.read" && { automaticRead: true }),
    ...(mcpUserReadIsStale(entry, server.identity) && { readNeedsReapproval: true }),
    ...(!actionOverridden && !provenance && observed && { pending: true }),
    ...(!isRead &&
      automaticReadNeedsOnlyOptIn(entry, server, autoRead) && { automaticReadAvailable: true }),
  };
}

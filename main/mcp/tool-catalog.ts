import {
  DEFAULT_CONNECTION_POLICY,
  isSameServer,
  MCP_TOOL_CATALOG_LIMIT,
  type McpConnectionRecord,
  type McpToolCatalogEntry,
  safeToolTitle,
} from "./connection-record";
import type { McpConnectionStore } from "./connection-store";
import { type McpServerIdentity, mcpServerIdentity } from "./tools/server-identity";
import {
  decideAutoClassification,
  type FreshTool,
  stricterMcpAction,
  userProvenance,
} from "./tools/tool-action";

export interface DiscoveredTool extends FreshTool {
  name: string;
}

/** The tools that a connection has just listed. */
export interface Discovery {
  /** As it was when it was asked. */
  connection: Pick<McpConnectionRecord, "id" | "command" | "url">;
  tools: readonly DiscoveredTool[];
}

export type ToolCatalog = ReturnType<typeof createToolCatalog>;

/** What is remembered of each connection's tools, and what the user has decided about them. */
export function createToolCatalog(store: McpConnectionStore) {
  /** Changes one tool, which must be there. */
  async function change(
    id: string,
    toolName: string,
    next: (entry: McpToolCatalogEntry) => McpToolCatalogEntry,
  ): Promise<void> {
    await store.update((connections) => {
      const record = connections.find((each) => each.id === id);
      if (!record?.toolCatalog.some(({ name }) => name === toolName)) {
        throw new Error("Unknown MCP tool");
      }
      return connections.map((each) =>
        each === record
          ? withTools(each, (entry) => (entry.name === toolName ? next(entry) : entry))
          : each,
      );
    });
  }

  return {
    /** Answers every connection as it is then. One that has moved meanwhile learns nothing. */
    merge: (discoveries: readonly Discovery[]): Promise<readonly McpConnectionRecord[]> =>
      store.update((connections) =>
        connections.map((record) => {
          const found = discoveries.find(
            ({ connection }) => connection.id === record.id && isSameServer(connection, record),
          );
          return found ? withDiscovery(record, found.tools) : record;
        }),
      ),

    /** The choice holds for the definition that the tool has now. */
    classify: (id: string, toolName: string, action: McpToolCatalogEntry["action"]) =>
      change(id, toolName, (entry) => ({
        ...entry,
        action,
        actionOverridden: true,
        provenance: userProvenance(entry.observed),
      })),

    setEnabled: (id: string, toolName: string, enabled: boolean) =>
      change(id, toolName, (entry) => ({ ...entry, enabled })),

    /** Back to what Vantor decides: one tool, or all of them and the connection's policy. */
    async reset(id: string, toolName?: string): Promise<void> {
      if (toolName !== undefined) return change(id, toolName, withoutChoice);
      await store.update((connections) => {
        if (!connections.some((each) => each.id === id)) throw new Error("Unknown MCP server");
        return connections.map((each) =>
          each.id === id
            ? { ...withTools(each, withoutChoice), policyOverrides: DEFAULT_CONNECTION_POLICY }
            : each,
        );
      });
    },
  };
}

function withTools(
  record: McpConnectionRecord,
  next: (entry: McpToolCatalogEntry) => McpToolCatalogEntry,
): McpConnectionRecord {
  return { ...record, toolCatalog: record.toolCatalog.map(next) };
}

/** Its action stays until the next discovery, so that nothing is loosened meanwhile. */
function withoutChoice(entry: McpToolCatalogEntry): McpToolCatalogEntry {
  if (!entry.actionOverridden) return entry;
  const { actionOverridden, provenance, ...rest } = entry;
  return rest;
}

/** The user has switched it off or classified it: that must outlast any listing. */
const isUsers = (entry: McpToolCatalogEntry | undefined) =>
  entry !== undefined && (!entry.enabled || entry.actionOverridden === true);

export function withDiscovery(
  record: McpConnectionRecord,
  discovered: readonly DiscoveredTool[],
): McpConnectionRecord {
  const saved = new Map(record.toolCatalog.map((entry) => [entry.name, entry]));
  const tools = withoutRepeats(discovered);
  const restricted = tools.filter(({ name }) => isUsers(saved.get(name)));
  const found = new Set(tools.map(({ name }) => name));
  const absent = record.toolCatalog
    .filter((entry) => isUsers(entry) && !found.has(entry.name))
    .slice(0, Math.max(0, MCP_TOOL_CATALOG_LIMIT - restricted.length));

  const others = tools.filter((tool) => !restricted.includes(tool));
  const kept = new Set([...restricted, ...others].slice(0, MCP_TOOL_CATALOG_LIMIT - absent.length));
  const server = mcpServerIdentity(record);
  const entries = tools
    .filter((tool) => kept.has(tool))
    .map((tool) => toEntry(tool, server, saved.get(tool.name)));
  return {
    ...record,
    toolCatalog: [...entries, ...absent],
    discoveredToolCount: entries.length,
  };
}

/** A tool that is listed twice is as dangerous as the worse of the two. */
function withoutRepeats(discovered: readonly DiscoveredTool[]): DiscoveredTool[] {
  const tools = new Map<string, DiscoveredTool>();
  for (const tool of discovered) {
    const first = tools.get(tool.name);
    const action = first ? stricterMcpAction(first.action, tool.action) : tool.action;
    tools.set(tool.name, { ...(first ?? tool), action });
  }
  return [...tools.values()];
}

function toEntry(
  tool: DiscoveredTool,
  server: McpServerIdentity,
  saved: McpToolCatalogEntry | undefined,
): McpToolCatalogEntry {
  const { name } = tool;
  const decision = decideAutoClassification(tool, server, saved);
  const observed = decision.observed ?? saved?.observed;
  const entry = {
    name,
    title: safeToolTitle(name),
    enabled: saved?.enabled ?? true,
    action: decision.action,
    ...(decision.provenance && { provenance: decision.provenance }),
    ...(observed && { observed }),
  };
  if (!saved?.actionOverridden) return entry;
  const chosen =
    saved.provenance?.source === "user" ? saved.provenance : userProvenance(saved.observed);
  // A choice from before any definition was seen holds for the first one that is.
  const isUnbound = chosen.fingerprint === null && saved.observed?.fingerprint;
  const provenance = isUnbound ? userProvenance(saved.observed) : chosen;
  return { ...entry, action: saved.action, actionOverridden: true, provenance };
}

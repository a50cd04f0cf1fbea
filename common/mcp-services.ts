/*
 * Holds the fixed catalog of hosted services, each with its endpoint and the scopes that can be
 * asked for, and the small checks that go with connections. The catalog is built once while the
 * module loads, by two helpers that fill in what most entries share. Lookups go by id, and the
 * checks work on plain text without touching the catalog.
 */
import { isOneOf, isString } from "./checks";
import type { ProviderId } from "./settings";

/** A hosted service that the user connects with a few choices instead of an address. */
export interface McpCatalogService {
  id: string;
  name: string;
  endpoint: string;
  /** What can be asked for when signing in. */
  scopes: readonly string[];
  /** Its form begins with an access token instead of the browser. */
  tokenByDefault: boolean;
  /** Stands at the list of scopes. */
  scopeNote: string | null;
}

/**
 * Two entries share this address, so an endpoint alone doesn't tell which service is meant; the id
 * does.
 */
const ATLASSIAN_ENDPOINT = "https://mcp.atlassian.com/v2/mcp";
const ATLASSIAN_ACCOUNT = ["read:me", "read:account", "offline_access", "email"];

export const MCP_SERVICES: readonly McpCatalogService[] = [
  {
    id: "github",
    name: "GitHub",
    endpoint: "https://api.githubcopilot.com/mcp/",
    scopes: [
      "repo",
      "read:org",
      "read:user",
      "user:email",
      "read:packages",
      "write:packages",
      "read:project",
      "project",
      "gist",
      "notifications",
    ],
    tokenByDefault: true,
    scopeNote: null,
  },
  service("linear", "Linear", "https://mcp.linear.app/mcp", ["read", "write"]),
  service(
    "notion",
    "Notion",
    "https://mcp.notion.com/mcp",
    ["default"],
    "Notion advertises one default scope. Content access is chosen during Notion authorization.",
  ),
  service(
    "gitlab",
    "GitLab",
    "https://gitlab.com/api/v4/mcp",
    ["mcp"],
    "GitLab advertises one mcp scope. GitLab account permissions determine access within it.",
  ),
  service("sentry", "Sentry", "https://mcp.sentry.dev/mcp", [
    "org:read",
    "project:write",
    "team:write",
    "event:write",
  ]),
  service("supabase", "Supabase", "https://mcp.supabase.com/mcp", [
    "organizations:read",
    "projects:read",
    "projects:write",
    "database:write",
    "database:read",
    "analytics:read",
    "secrets:read",
    "edge_functions:read",
    "edge_functions:write",
    "environment:read",
    "environment:write",
    "storage:read",
    "storage:write",
  ]),
  service("bitbucket", "Bitbucket Cloud", ATLASSIAN_ENDPOINT, [
    ...ATLASSIAN_ACCOUNT,
    ...agentInterface("bitbucket"),
  ]),
  service("atlassian", "Atlassian Rovo", ATLASSIAN_ENDPOINT, [
    ...ATLASSIAN_ACCOUNT,
    ...agentInterface("jira", ["read", "write", "search", "delete", "manage"]),
    ...agentInterface("confluence", ["read", "write", "search"]),
    ...agentInterface("rovo", ["search"]),
    ...agentInterface("code", ["search"]),
    "read:all:twg",
    "write:all:twg",
    ...agentInterface("goals"),
    ...agentInterface("projects"),
    ...agentInterface("bitbucket"),
    ...agentInterface("loom"),
    ...agentInterface("talent"),
    ...agentInterface("teams"),
    ...agentInterface("artifacts"),
    ...agentInterface("focus"),
  ]),
];

/**
 * Has to stay a hoisted function declaration, like agentInterface: MCP_SERVICES calls both while
 * the module loads, before their lines are reached.
 */
function service(
  id: string,
  name: string,
  endpoint: string,
  scopes: readonly string[],
  scopeNote: string | null = null,
): McpCatalogService {
  // An entry that begins with a token has to be written out in full, as GitHub is.
  return { id, name, endpoint, scopes, tokenByDefault: false, scopeNote };
}

/**
 * Puts the right before the product: "rovo" with ["search"] gives "search:rovo:agent-interface".
 * Without rights it gives the read and the write scope, in that order.
 */
function agentInterface(product: string, rights = ["read", "write"]): string[] {
  return rights.map((right) => `${right}:${product}:agent-interface`);
}

/**
 * Ids are compared exactly. Null, as a server added by hand has it, matches no entry and gives
 * null.
 */
export function mcpService(id: string | null): McpCatalogService | null {
  return MCP_SERVICES.find((service) => service.id === id) ?? null;
}

/** The name of a permission that an authorization server may grant. */
export function isMcpScope(value: unknown): value is string {
  // The pattern covers the whole text, so an empty name, one with a space or one over 80
  // characters fails.
  return isString(value) && /^[\w.:/+-]{1,80}$/.test(value);
}

/** The name by which agents address a connection, as the user may type it. */
export function normalizeAlias(text: string): string {
  return text.trim().replace(/^@+/, "");
}

export function isValidAlias(text: string): boolean {
  return /^[\w-]{1,64}$/.test(text);
}

/** Agents that get the tools of outside servers. */
const WITH_EXTERNAL_MCP: readonly ProviderId[] = [
  "claude",
  "cursor",
  "openai-chatgpt",
  "claude-api",
];

export function providerSupportsExternalMcp(providerId: string | null): boolean {
  // An id that isn't listed gives false, "openai-api" among them.
  return isOneOf(providerId, WITH_EXTERNAL_MCP);
}

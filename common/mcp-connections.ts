import type { ProviderId } from "./settings";

export type McpTransport = "stdio" | "http";

export const MCP_AUTH_STATES = [
  "unknown",
  "healthy",
  "stale",
  "disabled",
  "insufficient_scope",
  "offline",
  "expired",
] as const;
export type McpAuthState = (typeof MCP_AUTH_STATES)[number];

/** What a tool does, as far as Vantor or the user has decided it. */
export const MCP_TOOL_ACTIONS = ["mcp.read", "mcp.write", "mcp.delete", "mcp.unknown"] as const;
export type McpToolAction = (typeof MCP_TOOL_ACTIONS)[number];

/** How calls of one connection are treated on top of the Global Policy. It never loosens that. */
export const MCP_APPROVAL_MODES = ["inherit", "ask", "block"] as const;
export type McpApprovalMode = (typeof MCP_APPROVAL_MODES)[number];

export interface McpConnectionPolicy {
  read: McpApprovalMode;
  write: McpApprovalMode;
  delete: McpApprovalMode;
  unknown: McpApprovalMode;
}

export type McpReadinessState =
  | "disabled"
  | "scope_excluded"
  | "project_missing"
  | "policy_blocked"
  | "connection_error"
  | "authentication_required"
  | "authentication_expired"
  | "insufficient_permissions"
  | "provider_unsupported"
  | "ready";

/** The connection is signed in, but its credential can't be read now. */
export const MCP_VAULT_LOCKED_READINESS = "Security vault is locked";

/** Whether an agent's turn could use a connection now, and if not, the first reason why. */
export interface McpReadiness {
  readinessState: McpReadinessState;
  readinessMessage: string;
  runtimeReady: boolean;
}

/** The flags are there only when they are true. */
export interface McpToolSummary {
  name: string;
  /** The action that gates the tool now. */
  action: McpToolAction;
  enabled: boolean;
  classifiedByUser: boolean;
  /** Runs as Read because Vantor has checked it. */
  automaticRead?: true;
  /** The user's Read no longer holds: the tool or its server has changed. */
  readNeedsReapproval?: true;
  /** Waits for the next check of its connection. */
  pending?: true;
  /** Would be an automatic Read if the user had switched these on. */
  automaticReadAvailable?: true;
}

/** An outside server, as far as it is stored and shown alike. */
export interface McpConnection {
  id: string;
  name: string;
  transport: McpTransport;
  /** For "http". */
  url: string | null;
  projectId: string | null;
  enabled: boolean;
  /** The secret that holds the credential. */
  tokenName: string | null;
  /** Null for a server that was added by hand. */
  serviceId: string | null;
  nickname: string;
  alias: string;
  allProjects: boolean;
  scopes: string[];
  scopesSelected: boolean;
  authState: McpAuthState;
  lastError: string;
}

/** What the settings pages know of an outside server. It never holds a credential. */
export interface McpConnectionSummary extends McpConnection, McpReadiness {
  /** The program's name without its folder. */
  commandName: string | null;
  credentialReady: boolean;
  /** The name by which agents address the connection. */
  agentVisibleName: string;
  projectVisible: boolean;
  credentialPresent: boolean;
  currentProvider: ProviderId | null;
  providerSupportsExternalMcp: boolean;
  /** ISO 8601. */
  lastCheckedAt: string | null;
  discoveredToolCount: number;
  tools: McpToolSummary[];
  connectionPolicy: McpConnectionPolicy;
}

export interface McpConnectionReference {
  id: string;
}

/** A server that was added by hand: a program for "stdio", an address for "http". */
export interface McpServerSavePayload {
  /** Missing or null for a new one. */
  id?: string | null;
  name: string;
  transport: McpTransport;
  /** The program and its arguments. */
  command?: string[] | null;
  url?: string | null;
  projectId?: string | null;
  enabled: boolean;
  /** Without it a project is needed. */
  allProjects?: boolean;
  /** A new bearer token; the saved one stays without it. */
  token?: string | null;
}

export interface McpCatalogSavePayload {
  id?: string | null;
  serviceId: string;
  nickname: string;
  endpoint: string;
  alias: string;
  enabled: boolean;
  projectId?: string | null;
  allProjects: boolean;
  scopes: string[];
  /** The user has chosen scopes, or leaves the choice to the service's own page. Must be true. */
  scopesSelected: boolean;
}

export interface McpCatalogSaveResult {
  id: string;
  /** The credential is gone: the user must sign in again. */
  invalidated: boolean;
  records: McpConnectionSummary[];
}

export interface McpValidatePayload {
  id: string;
  token: string;
}

export interface McpScopesResult {
  scopes: string[];
  /** For the user; empty when there is nothing to say. */
  message: string;
}

export interface McpProbeResult {
  status: "up" | "down";
}

export interface McpToolOverridePayload {
  id: string;
  toolName: string;
  action: McpToolAction;
}

export interface McpToolEnabledPayload {
  id: string;
  toolName: string;
  enabled: boolean;
}

/** Every tool of the connection, and its policy, when no tool is named. */
export interface McpToolResetPayload {
  id: string;
  toolName?: string;
}

export interface McpToolResetResult {
  summaries: McpConnectionSummary[];
  recheck: "rechecked" | "pending" | "failed";
}

export interface McpConnectionPolicyPayload {
  id: string;
  policy: McpConnectionPolicy;
}

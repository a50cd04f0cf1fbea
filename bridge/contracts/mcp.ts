import type {
  McpCatalogSavePayload,
  McpCatalogSaveResult,
  McpConnectionPolicyPayload,
  McpConnectionReference,
  McpConnectionSummary,
  McpProbeResult,
  McpScopesResult,
  McpServerSavePayload,
  McpToolEnabledPayload,
  McpToolOverridePayload,
  McpToolResetPayload,
  McpToolResetResult,
  McpValidatePayload,
} from "../../common/mcp-connections";

/** Most answer every connection as it is after the change. */
export interface McpRequests {
  "vantor:mcp:list": () => McpConnectionSummary[];
  "vantor:mcp:save": (request: McpServerSavePayload) => McpConnectionSummary[];
  "vantor:mcp:delete": (request: McpConnectionReference) => McpConnectionSummary[];
  "vantor:mcp:catalog-save": (request: McpCatalogSavePayload) => McpCatalogSaveResult;
  /** Signs in with the browser; settles when the user is done there. */
  "vantor:mcp:authorize": (request: McpConnectionReference) => McpConnectionSummary[];
  /** Signs in with an access token. */
  "vantor:mcp:validate": (request: McpValidatePayload) => McpConnectionSummary[];
  "vantor:mcp:check": (request: McpConnectionReference) => McpConnectionSummary[];
  "vantor:mcp:scopes": (request: { endpoint: string }) => McpScopesResult;
  "vantor:mcp:probe": (request: McpConnectionReference) => McpProbeResult;
  "vantor:mcp:tool-override": (request: McpToolOverridePayload) => McpConnectionSummary[];
  "vantor:mcp:tool-enabled": (request: McpToolEnabledPayload) => McpConnectionSummary[];
  "vantor:mcp:tool-reset": (request: McpToolResetPayload) => McpToolResetResult;
  "vantor:mcp:policy-override": (request: McpConnectionPolicyPayload) => McpConnectionSummary[];
}

import {
  MCP_VAULT_LOCKED_READINESS,
  type McpReadiness,
  type McpReadinessState,
} from "../../common/mcp-connections";
import { providerSupportsExternalMcp } from "../../common/mcp-services";
import type { PolicyDecision, ProviderId } from "../../common/settings";
import type { McpConnectionRecord } from "./connection-record";
import type { McpAutoReadState } from "./tools/tool-action";

/** What readiness depends on beside the connection: the state of things at one moment. */
export interface McpListContext {
  /** Where readiness is judged; null while no project is open. */
  activeProjectId: string | null;
  /** Of every registered project. */
  knownProjectIds: readonly string[];
  /** The Global Policy on outside communication. */
  external: PolicyDecision;
  provider: ProviderId | null;
  autoRead: McpAutoReadState;
  /** Asks the keyring each time. */
  credentialAvailable(tokenName: string | null): boolean;
  vaultLocked: boolean;
}

type Problem = readonly [state: McpReadinessState, message: string];

export function mcpReadiness(record: McpConnectionRecord, context: McpListContext): McpReadiness {
  const [readinessState, readinessMessage] = findProblem(record, context) ?? [
    "ready",
    readyMessage(record, context),
  ];
  return { readinessState, readinessMessage, runtimeReady: readinessState === "ready" };
}

/** The first reason why the connection can't be used. */
function findProblem(record: McpConnectionRecord, context: McpListContext): Problem | undefined {
  const { authState, lastError, transport, tokenName, serviceId } = record;
  if (!record.enabled || authState === "disabled") return ["disabled", "Connection disabled"];
  if (!isOfferedInProject(record, context)) {
    return refusedLogin(record) ?? missingLogin(record, context) ?? elsewhere(record, context);
  }
  if (context.external === "block") return ["policy_blocked", "Blocked by Global MCP policy"];
  if (!(transport === "stdio" ? record.command?.length : record.url)) {
    return ["connection_error", "Endpoint or command is missing"];
  }
  const refused = refusedLogin(record);
  if (refused) return refused;
  if (authState === "offline") return ["connection_error", lastError || "Connection unavailable"];
  // A server that was added by hand with a token may be used before it was ever checked.
  const isUntested =
    serviceId === null && authState === "unknown" && context.credentialAvailable(tokenName);
  const missing = isUntested ? undefined : missingLogin(record, context);
  if (missing) return missing;
  // No turn reaches any server then, with or without a credential.
  if (context.vaultLocked) return ["connection_error", MCP_VAULT_LOCKED_READINESS];
  return providerSupportsExternalMcp(context.provider)
    ? undefined
    : ["provider_unsupported", "Not attached to the selected agent provider"];
}

function readyMessage(
  { transport, tokenName, authState }: McpConnectionRecord,
  { external }: McpListContext,
) {
  if (external === "ask") return "Ready. Each tool call asks for Broker approval.";
  const isUntested = transport === "http" && tokenName !== null && authState === "unknown";
  return isUntested ? "Ready · sign-in not yet tested" : "Ready";
}

/** The server has turned the credential down. */
function refusedLogin({ authState, lastError }: McpConnectionRecord): Problem | undefined {
  if (authState === "stale") return ["authentication_required", "Reauthentication required"];
  if (authState === "expired") return ["authentication_expired", "Authentication expired"];
  if (authState !== "insufficient_scope") return undefined;
  return ["insufficient_permissions", lastError || "Provider permissions are insufficient"];
}

/** The connection needs a credential, and there is none that can be used. */
function missingLogin(record: McpConnectionRecord, context: McpListContext): Problem | undefined {
  const { transport, authState, serviceId, tokenName } = record;
  const isSignedIn = authState === "healthy";
  const isNeeded = serviceId !== null || tokenName !== null || isSignedIn;
  if (transport !== "http" || authState === "offline" || !isNeeded) return undefined;
  const isReady = context.credentialAvailable(tokenName);
  if (isSignedIn && isReady) return undefined;
  return isSignedIn && context.vaultLocked
    ? ["connection_error", MCP_VAULT_LOCKED_READINESS]
    : ["authentication_required", "Authentication required"];
}

function elsewhere(record: McpConnectionRecord, context: McpListContext): Problem {
  const { transport, authState, tokenName } = record;
  const isSignedIn =
    transport === "http" && authState === "healthy" && context.credentialAvailable(tokenName);
  const say = (text: string) =>
    isSignedIn ? `Authenticated · ${text[0]?.toLowerCase()}${text.slice(1)}` : text;
  const isOrphaned =
    !record.allProjects &&
    record.projectId !== null &&
    !context.knownProjectIds.includes(record.projectId);
  if (isOrphaned) return ["project_missing", say("Saved project was removed")];
  const text =
    context.activeProjectId === null ? "Open a project to use it" : "Not available in this project";
  return ["scope_excluded", say(text)];
}

/** False for a project that is not registered any more. */
function isOfferedInProject(
  { allProjects, projectId }: McpConnectionRecord,
  { activeProjectId, knownProjectIds }: Pick<McpListContext, "activeProjectId" | "knownProjectIds">,
): boolean {
  if (activeProjectId === null || !knownProjectIds.includes(activeProjectId)) return false;
  return allProjects || projectId === activeProjectId;
}

/** The name by which agents address the connection. */
export function mcpRuntimeName({ alias, serviceId, id }: McpConnectionRecord): string {
  const name = alias || `${serviceId ?? "mcp"}-${id.slice(0, 8)}`;
  return name.replace(/[^\w-]/g, "-");
}

/**
 * Whether a turn may open the connection. The policy is for whoever opens it, and for the gate that
 * each call passes.
 */
export function isEligible(
  record: McpConnectionRecord,
  context: Pick<McpListContext, "activeProjectId" | "knownProjectIds" | "credentialAvailable">,
): boolean {
  const { enabled, serviceId, authState, transport, tokenName, command, url } = record;
  const isRefused = ["stale", "expired", "insufficient_scope"].includes(authState);
  return (
    enabled &&
    isOfferedInProject(record, context) &&
    (serviceId === null || (authState === "healthy" && tokenName !== null)) &&
    (tokenName === null || context.credentialAvailable(tokenName)) &&
    (transport === "stdio" ? Boolean(command?.length) : Boolean(url) && !isRefused)
  );
}

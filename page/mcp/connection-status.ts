/*
 * Turns the stored state of a connection into the words, colour and button label that a card
 * shows. `mcpConnectionStatus` goes through the conditions from the most decisive to the least and
 * returns at the first that holds. Its tone and action are then translated by the small functions
 * below it, which hold no state.
 */
import {
  MCP_VAULT_LOCKED_READINESS,
  type McpConnectionSummary,
  type McpReadinessState,
} from "../../common/mcp-connections";

/** How a service stands, in a few words, and what the user can do about it. */
interface McpStatusChip {
  tone: "idle" | "off" | "attention" | "connected";
  text: string;
  note: string | null;
  /**
   * Null means that no sign-in would help, and the card then hides its main button.
   */
  action: "connect" | "reconnect" | null;
}

/** Why a connection that is signed in is not used. */
const NOTES: Partial<Record<McpReadinessState, string>> = {
  policy_blocked: "Blocked by your Global Policy",
  scope_excluded: "Only used in another project",
  project_missing: "Its project was removed",
  provider_unsupported: "Not used by the selected AI provider",
  connection_error: "Unavailable right now",
};

export function mcpConnectionStatus(saved: McpConnectionSummary | undefined): McpStatusChip {
  const notConnected = chip("idle", "Not connected", "connect");
  const needsReconnecting = chip("attention", "Needs reconnecting", "reconnect");
  if (!saved) return notConnected;

  const { enabled, authState, credentialReady, readinessState, readinessMessage } = saved;
  if (!enabled) return chip("off", "Turned off");
  // Comes before the look at `credentialReady`, which can be false merely because the vault is
  // locked; reconnecting would be the wrong advice then.
  if (readinessState === "connection_error" && readinessMessage === MCP_VAULT_LOCKED_READINESS) {
    return chip("attention", "Unlock your Keyring to use");
  }
  if (authState === "insufficient_scope" || readinessState === "insufficient_permissions") {
    return chip("attention", "Needs more access", "reconnect");
  }
  if (authState === "stale" || authState === "expired") return needsReconnecting;
  if (authState === "offline") return chip("attention", "Can't reach the service");
  // Catches whatever the checks above have left over, such as "unknown". Below this line the
  // sign-in itself is healthy.
  if (authState !== "healthy") return notConnected;
  if (!credentialReady) return needsReconnecting;
  // One readiness state stands for two situations, and only the wording of the message tells them
  // apart. If that wording changes, the note falls back to "Only used in another project".
  const isWithoutProject =
    readinessState === "scope_excluded" && /open a project/i.test(readinessMessage);
  // States without an entry, such as "ready", give undefined here, which becomes null below.
  const note = isWithoutProject ? "Open a project to use it" : NOTES[readinessState];
  return { ...chip("connected", "Connected"), note: note ?? null };
}

function chip(
  tone: McpStatusChip["tone"],
  text: string,
  action: McpStatusChip["action"] = null,
): McpStatusChip {
  return { tone, text, note: null, action };
}

export function mcpConnectionDot(tone: McpStatusChip["tone"]): "healthy" | "stale" | "muted" {
  if (tone === "connected") return "healthy";
  return tone === "attention" ? "stale" : "muted";
}

export function mcpConnectionActionLabel(action: McpStatusChip["action"]): string {
  return action === "reconnect" ? "Reconnect" : "Connect";
}

/** What the sign-in button of a card says. */
export function authenticateLabel(
  saved: McpConnectionSummary | undefined,
  tokenMode: boolean,
): string {
  // An "expired" connection without a ready credential is not counted as repeated, so its button
  // reads "Authenticate".
  const isRepeated =
    saved !== undefined &&
    (saved.credentialReady || ["healthy", "stale"].includes(saved.authState));
  if (tokenMode) return isRepeated ? "Validate new token" : "Validate token";
  return isRepeated ? "Reauthenticate" : "Authenticate";
}

/**
 * Narrower than the text "Connected": a connection blocked by policy reads that way too, but is
 * false here.
 */
export function mcpCatalogServiceConnected(saved: McpConnectionSummary | undefined): boolean {
  return saved?.readinessState === "ready";
}

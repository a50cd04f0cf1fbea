import type { McpAuthState } from "../../common/mcp-connections";
import { type HandshakePhase, McpHandshakeError, openHttpServer } from "./client/http-server";
import { failureDetails } from "./client/request-failure";
import type { McpListedTool } from "./client/tool-list";
import type { McpCredentials } from "./credentials";
import { decodeCredential } from "./oauth/credential";
import { type CredentialRefresh, mcpRefreshFailure } from "./oauth/refresh";
import type { WebClient } from "./oauth/web";

/** What a server says to a credential. */
type McpAuthProbe =
  | { ok: true; authState: "healthy"; message: string; tools: McpListedTool[] }
  | { ok: false; authState: McpAuthState; message: string };

const PROBE_STEP_MS = 15_000;
const REACH_MS = 3000;

/** Any answer but a refusal counts, without a credential. */
export async function probeHttps(url: string, web: WebClient): Promise<"up" | "down"> {
  // Some leave their answer open, for events to come.
  const answer = await web({ url, timeoutMs: REACH_MS, maxBytes: 0 });
  const isUp = "status" in answer && answer.status >= 200 && answer.status < 400;
  return isUp ? "up" : "down";
}

/** Lists the server's tools with the token, as a turn would. */
export async function probeToken(
  url: string,
  token: string,
  web: WebClient,
): Promise<McpAuthProbe> {
  try {
    const input = { url, web, stepMs: PROBE_STEP_MS, readToken: () => token };
    const { tools, catalog } = await openHttpServer(input);
    if (catalog.pagination === "unknown") {
      return { ok: false, authState: "offline", message: INVALID_ANSWERS["tools/list"] };
    }
    const count = `${tools.length} ${tools.length === 1 ? "tool" : "tools"}`;
    return { ok: true, authState: "healthy", message: `Connected; ${count} discovered.`, tools };
  } catch (error) {
    if (!(error instanceof McpHandshakeError)) throw error;
    return { ok: false, ...explain(error) };
  }
}

const INVALID_ANSWERS: Record<HandshakePhase, string> = {
  initialize: "MCP initialization returned an invalid response.",
  "notifications/initialized": "MCP initialization returned an invalid response.",
  "tools/list": "MCP tool discovery returned an invalid response.",
};

function explain({ phase, cause }: McpHandshakeError): {
  authState: McpAuthState;
  message: string;
} {
  const { httpStatus, transportErrorCategory, protocolErrorCategory } = failureDetails(cause);
  if (protocolErrorCategory === "authentication_required") {
    return { authState: "stale", message: "Authentication required" };
  }
  if (protocolErrorCategory === "insufficient_permissions") {
    const message = "Provider token has insufficient permissions";
    return { authState: "insufficient_scope", message };
  }
  const offline = (message: string) => ({ authState: "offline" as const, message });
  if (transportErrorCategory === "http_status") {
    return httpStatus === 406
      ? offline("MCP transport negotiation failed (HTTP 406).")
      : offline(`MCP endpoint returned HTTP ${httpStatus}.`);
  }
  if (protocolErrorCategory === "invalid_session_id") {
    return offline("MCP initialization returned an invalid session.");
  }
  return offline(protocolErrorCategory ? INVALID_ANSWERS[phase] : "MCP endpoint unreachable");
}

/** A token is renewed when it will have run out before the check is over. */
const EXPIRY_MARGIN_MS = 30_000;
const SIGN_IN_AGAIN = "Authentication expired or was revoked. Reauthenticate.";

/** Tries an address with a stored credential, which is renewed once where that helps. */
export async function probeStoredCredential(
  url: string,
  name: string,
  { read }: Pick<McpCredentials, "read">,
  refresh: CredentialRefresh,
  web: WebClient,
): Promise<McpAuthProbe> {
  const text = read(name);
  if (text === undefined) {
    const message = "Authentication required. Reauthenticate.";
    return { ok: false, authState: "stale", message };
  }
  let credential = decodeCredential(text);
  if (!credential) {
    const message = "Stored credentials are invalid. Reauthenticate.";
    return { ok: false, authState: "stale", message };
  }
  try {
    const expiresAt = credential.kind === "oauth" ? credential.expiresAt : null;
    const isEnding = expiresAt !== null && expiresAt <= Date.now() + EXPIRY_MARGIN_MS;
    if (isEnding) credential = await refresh(name);
    let probe = await probeToken(url, credential.accessToken, web);
    const isRenewable = credential.kind === "oauth" && credential.refreshToken !== null;
    if (probe.authState === "stale" && isRenewable && !isEnding) {
      credential = await refresh(name);
      probe = await probeToken(url, credential.accessToken, web);
    }
    return probe.authState === "stale" ? { ...probe, message: SIGN_IN_AGAIN } : probe;
  } catch (error) {
    return { ok: false, ...mcpRefreshFailure(error) };
  }
}

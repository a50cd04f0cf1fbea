/*
 * Trades a stored refresh token for new tokens and stores them under the same name. One map,
 * shared by the calls of a returned function, holds the renewals that are still running. A renewal
 * reads the stored text, asks the token endpoint and replaces the text before its promise
 * resolves, so callers receive tokens that are already kept. Failures are errors whose texts
 * `mcpRefreshFailure` sorts into signing in again or waiting.
 */
import type { McpAuthState } from "../../../common/mcp-connections";
import type { McpCredentials } from "../credentials";
import {
  credentialFromTokenResponse,
  decodeCredential,
  encodeOAuthCredential,
  type McpOAuthCredential,
} from "./credential";
import { askOAuthServer, type WebClient } from "./web";

const SIGN_IN_AGAIN = "Reauthentication required.";

export type CredentialRefresh = ReturnType<typeof createCredentialRefresh>;

/**
 * Renews the tokens of a sign-in. Whoever asks while that is under way gets the same outcome: many
 * servers take a refresh token only once.
 */
export function createCredentialRefresh(
  { read, replace }: Pick<McpCredentials, "read" | "replace">,
  web: WebClient,
) {
  // Keyed by the credential's name. The map belongs to one call of `createCredentialRefresh`, so
  // two such functions would not hold each other back.
  const underWay = new Map<string, Promise<McpOAuthCredential>>();

  async function renew(name: string): Promise<McpOAuthCredential> {
    // Nothing stored becomes an empty text, which decodes to undefined. That and a pasted bearer
    // token fail alike, as neither can be renewed.
    const credential = decodeCredential(read(name) ?? "");
    if (credential?.kind !== "oauth") throw new Error(SIGN_IN_AGAIN);
    const renewed = await refreshMcpOAuthCredential(credential, web);
    await replace(name, encodeOAuthCredential(renewed));
    return renewed;
  }

  /** Fails when the credential can't be renewed; the stored one then stays as it was. */
  function refresh(name: string): Promise<McpOAuthCredential> {
    const running = underWay.get(name);
    if (running) return running;
    // There is no await between looking into the map and filling it, so two callers can't both
    // start. `finally` runs later even if `renew` fails at once, so the entry is removed after it
    // was set, and a later call may try again.
    const started = renew(name).finally(() => underWay.delete(name));
    underWay.set(name, started);
    return started;
  }

  return refresh;
}

async function refreshMcpOAuthCredential(
  { refreshToken, clientId, tokenEndpoint, resource }: McpOAuthCredential,
  web: WebClient,
): Promise<McpOAuthCredential> {
  if (!refreshToken || !clientId) throw new Error(SIGN_IN_AGAIN);
  // A null resource adds no member; passed on as it is, `URLSearchParams` would send the word
  // "null".
  const form = {
    grant_type: "refresh_token",
    refresh_token: refreshToken,
    client_id: clientId,
    ...(resource && { resource }),
  };
  const { status, document } = await askOAuthServer(web, tokenEndpoint, {
    type: "application/x-www-form-urlencoded",
    body: new URLSearchParams(form).toString(),
  });
  const isElsewhere = status >= 300 && status < 400;
  // These statuses say nothing about the token, so they must be sorted out before the missing
  // document is: 503 means waiting, while 400 means signing in again.
  if (isElsewhere || status === 429 || status >= 500) {
    throw new Error("Authorization server unavailable.");
  }
  if (!document) throw new Error(SIGN_IN_AGAIN);
  const place = { tokenEndpoint, clientId, resource };
  return credentialFromTokenResponse(document, place, refreshToken, Date.now());
}

const REFUSALS = [SIGN_IN_AGAIN, "Invalid stored credential", "Token exchange failed"];

/** Whether the user must sign in again, or only has to wait. */
export function mcpRefreshFailure(error: unknown): { authState: McpAuthState; message: string } {
  // Compares whole texts, so an error with any other wording, such as "No answer: …", counts as a
  // passing trouble.
  const isRefused = error instanceof Error && REFUSALS.includes(error.message);
  return isRefused
    ? { authState: "stale", message: "Authentication expired or was revoked. Reauthenticate." }
    : {
        authState: "offline",
        message: "Could not refresh credentials. Check the connection and try again.",
      };
}

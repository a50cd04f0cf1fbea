/*
 * Carries one browser sign-in from a service's address to a credential. It reads the service's
 * description and its authorization server's, starts a listener, registers a client, opens the
 * browser, waits for the code and exchanges it for tokens. The order matters, because registration
 * needs the redirect address, which comes from the running listener, and the browser needs the
 * client id that registration returns. `state` and `verifier` are made anew for each attempt and
 * are not part of the credential.
 */
import { createHash, randomBytes } from "node:crypto";
import { mcpService } from "../../../common/mcp-services";
import { requireHttpsUrl } from "../endpoint-url";
import { listenForOAuthCode } from "./code-listener";
import { credentialFromTokenResponse, type McpOAuthCredential } from "./credential";
import {
  type AuthorizationServer,
  type ProtectedResource,
  readAuthorizationServer,
  readProtectedResource,
} from "./discovery";
import { askOAuthServer, type WebClient } from "./web";

interface SignInRequest {
  endpoint: string;
  /** Every scope that the server offers when empty. */
  scopes: readonly string[];
  /**
   * The result is awaited and then ignored, but a rejection ends the sign-in.
   */
  openBrowser(url: string): unknown;
  web: WebClient;
  /** Gives up the wait for the browser. */
  signal?: AbortSignal;
}

/** For the user in the browser. */
const BROWSER_MS = 300_000;
const NOT_FINISHED = "Browser sign-in did not finish.";

/** Signs in to an outside server with the user's browser. Fails with a text for the user. */
export async function signInWithBrowser(request: SignInRequest): Promise<McpOAuthCredential> {
  const { endpoint, scopes, openBrowser, web, signal } = request;
  const resource = await findResource(requireHttpsUrl(endpoint), web);
  // Only the first server is tried, even when the service names several.
  const [issuer] = resource.authorizationServers;
  if (!issuer) throw new Error("Could not discover OAuth metadata.");
  const server = await readAuthorizationServer(issuer, web);

  // 16 bytes become 22 characters and 32 become 43, the shortest verifier that PKCE allows.
  const state = randomText(16);
  const verifier = randomText(32);
  // Started before the `try`, since there is nothing to close if it fails. From here on `finally`
  // closes it, whether a code came, a step failed or the wait ran out.
  const listener = await listenForOAuthCode({ state, tokenEndpoint: server.tokenEndpoint });
  try {
    const { redirectUri } = listener;
    const clientId = await registerClient(server, redirectUri, web);
    // The browser gets the hash of the verifier, while `exchangeCode` sends the verifier itself. A
    // code seen on its way through the browser is thus not enough to get tokens.
    const url = authorizationUrl(server.authorizationEndpoint, {
      clientId,
      redirectUri,
      state,
      resource: resource.resource,
      challenge: createHash("sha256").update(verifier).digest("base64url"),
      scopes: scopes.length > 0 ? scopes : resource.scopes,
    });
    // The requests above don't take the signal, so an abort during them is noticed here, before a
    // browser window opens.
    signal?.throwIfAborted();
    await openBrowser(url);
    const code = await inTime(listener.code, signal);
    if (code.length > 2048 || code.includes(" ")) throw new Error(NOT_FINISHED);
    return await exchangeCode(server, web, {
      code,
      verifier,
      redirectUri,
      clientId,
      resource: resource.resource,
    });
  } finally {
    listener.close();
  }
}

function randomText(bytes: number): string {
  return randomBytes(bytes).toString("base64url");
}

async function findResource(endpoint: string, web: WebClient): Promise<ProtectedResource> {
  try {
    return await readProtectedResource(endpoint, web);
  } catch {
    throw new Error("Could not discover OAuth metadata.");
  }
}

async function registerClient(
  { registrationEndpoint, refreshSupported }: AuthorizationServer,
  redirectUri: string,
  web: WebClient,
): Promise<string> {
  // The client gets no secret ("none"), so later requests identify it by its id alone. A refusal
  // carries no document and ends in the error below.
  const { document } = await askOAuthServer(web, registrationEndpoint, {
    type: "application/json",
    body: JSON.stringify({
      client_name: "Vantor",
      redirect_uris: [redirectUri],
      grant_types: ["authorization_code", ...(refreshSupported ? ["refresh_token"] : [])],
      response_types: ["code"],
      token_endpoint_auth_method: "none",
    }),
  });
  const clientId = document?.client_id;
  // The same limits as in `requireCredential`, so an id accepted here doesn't fail after the user
  // has signed in.
  if (typeof clientId === "string" && /^[^\r\n]{1,256}$/.test(clientId)) return clientId;
  throw new Error("Could not register the OAuth client.");
}

interface Authorization {
  clientId: string;
  redirectUri: string;
  challenge: string;
  state: string;
  resource: string;
  scopes: readonly string[];
}

function authorizationUrl(endpoint: string, request: Authorization): string {
  const { clientId, redirectUri, challenge, state, resource, scopes } = request;
  const url = new URL(endpoint);
  // Spreading `false` adds nothing, so without scopes the parameter is left out instead of being
  // sent empty.
  const parameters = {
    response_type: "code",
    client_id: clientId,
    redirect_uri: redirectUri,
    code_challenge: challenge,
    code_challenge_method: "S256",
    state,
    resource,
    ...(scopes.length > 0 && { scope: scopes.join(" ") }),
    ...(isAtlassian(resource) && { audience: "api.atlassian.com", prompt: "consent" }),
  };
  // `set` keeps a query that the endpoint already has, but replaces parameters of the same name.
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
  return url.href;
}

/** Its authorization server wants to be told for which of its services a token is. */
function isAtlassian(resource: string): boolean {
  const { endpoint = "" } = mcpService("atlassian") ?? {};
  // The slash after the origin keeps out a longer host name that merely begins with the same
  // letters.
  return resource.startsWith(`${new URL(endpoint).origin}/`);
}

/**
 * The first of three events settles the promise: the code, an abort, or the end of the five
 * minutes (300,000 ms). Later ones have no effect.
 */
function inTime(code: Promise<string>, signal?: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(new Error(NOT_FINISHED));
    // `unref` lets the process exit while the wait is still on.
    const timer = setTimeout(giveUp, BROWSER_MS).unref();
    signal?.addEventListener("abort", giveUp);
    // A signal that is already aborted fires no event, and this one may have been aborted while
    // the browser was opening.
    if (signal?.aborted) giveUp();
    code.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

interface CodeExchange {
  code: string;
  verifier: string;
  redirectUri: string;
  clientId: string;
  resource: string;
}

async function exchangeCode(
  { tokenEndpoint }: AuthorizationServer,
  web: WebClient,
  { code, verifier, redirectUri, clientId, resource }: CodeExchange,
): Promise<McpOAuthCredential> {
  // The redirect address has to be the one sent with the authorization request, or the server
  // refuses the code.
  const form = {
    grant_type: "authorization_code",
    code,
    code_verifier: verifier,
    redirect_uri: redirectUri,
    client_id: clientId,
    resource,
  };
  const { document } = await askOAuthServer(web, tokenEndpoint, {
    type: "application/x-www-form-urlencoded",
    body: new URLSearchParams(form).toString(),
  });
  if (!document) throw new Error("Token exchange failed");
  const place = { tokenEndpoint, clientId, resource };
  // There is no earlier refresh token to fall back on. If the server gives none, the credential
  // holds null and can't be renewed later.
  return credentialFromTokenResponse(document, place, null, Date.now());
}

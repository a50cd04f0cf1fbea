import { isString } from "../../../common/checks";
import type { McpScopesResult } from "../../../common/mcp-connections";
import { isMcpScope } from "../../../common/mcp-services";
import { parseUrl } from "../../../common/url";
import { isSameSite, requireHttpsUrl } from "../endpoint-url";
import { requireTokenEndpoint } from "./credential";
import { askOAuthServer, OAUTH_STEP_MS, type WebClient } from "./web";

/** What an outside server says about who lets users in, and to what. */
export interface ProtectedResource {
  authorizationServers: string[];
  scopes: string[];
  /** The name by which tokens are asked for it. */
  resource: string;
}

export interface AuthorizationServer {
  authorizationEndpoint: string;
  tokenEndpoint: string;
  registrationEndpoint: string;
  refreshSupported: boolean;
}

const NOT_FOUND = "Could not discover OAuth metadata.";
/** Else a server could send the user to an honest sign-in page, and get what that gives out. */
export const FOREIGN_TOKEN_ENDPOINT =
  "Sign-in was refused: the sign-in page and the server that issues the tokens belong to different sites.";
const MAX_SCOPES = 64;

const isSecure = (value: unknown): value is string =>
  isString(value) && value.startsWith("https://");

const isSameOrigin = (one: string, other: string) =>
  parseUrl(one)?.origin === parseUrl(other)?.origin;

export async function readProtectedResource(
  endpoint: string,
  web: WebClient,
): Promise<ProtectedResource> {
  const advertised = await findAdvertised(endpoint, web);
  const candidates = [...(advertised ? [advertised] : []), ...wellKnownPlaces(endpoint)];
  for (const url of candidates) {
    const { document } = await askOAuthServer(web, requireHttpsUrl(url));
    if (!Array.isArray(document?.authorization_servers)) continue;
    const { authorization_servers: servers, scopes_supported: scopes, resource } = document;
    return {
      authorizationServers: servers.filter(isSecure),
      scopes: Array.isArray(scopes) ? scopes.filter(isMcpScope).slice(0, MAX_SCOPES) : [],
      // A token for another service would be sent to this one.
      resource: isSecure(resource) && isSameOrigin(resource, endpoint) ? resource : endpoint,
    };
  }
  throw new Error(NOT_FOUND);
}

/** Without a credential a server refuses, and says where its description is. */
async function findAdvertised(endpoint: string, web: WebClient): Promise<string | undefined> {
  const answer = await web({ url: endpoint, timeoutMs: OAUTH_STEP_MS, maxBytes: 0 });
  if ("failure" in answer) throw new Error(NOT_FOUND);
  const challenge = answer.headers["www-authenticate"] ?? "";
  return /resource_metadata="(https:\/\/[^"]*)"/.exec(challenge)?.[1];
}

function wellKnownPlaces(endpoint: string): string[] {
  const { origin, path } = placeOf(endpoint);
  const root = `${origin}/.well-known/oauth-protected-resource`;
  return path === "" ? [root] : [root + path, root];
}

function placeOf(url: string) {
  const { origin, pathname } = new URL(url);
  // Only whole runs are tried: with each slash of a long one it would take for ever.
  return { origin, path: pathname.replace(/(?<!\/)\/+$/, "") };
}

export async function readAuthorizationServer(
  issuer: string,
  web: WebClient,
): Promise<AuthorizationServer> {
  const { origin, path } = placeOf(requireHttpsUrl(issuer));
  for (const name of ["oauth-authorization-server", "openid-configuration"]) {
    const { document = {} } = await askOAuthServer(web, `${origin}/.well-known/${name}${path}`);
    const { authorization_endpoint, token_endpoint, registration_endpoint } = document;
    const grants = document.grant_types_supported;
    if (!isString(authorization_endpoint) || !isString(registration_endpoint)) continue;
    if (!isString(token_endpoint)) continue;
    if (!isSameSite(authorization_endpoint, token_endpoint))
      throw new Error(FOREIGN_TOKEN_ENDPOINT);
    return {
      authorizationEndpoint: requireHttpsUrl(authorization_endpoint, "Rejected authorize URL"),
      tokenEndpoint: requireTokenEndpoint(token_endpoint),
      registrationEndpoint: requireHttpsUrl(registration_endpoint),
      refreshSupported: Array.isArray(grants) && grants.includes("refresh_token"),
    };
  }
  throw new Error(NOT_FOUND);
}

/** For the list from which the user chooses before signing in. */
export async function discoverMcpScopes(
  endpoint: string,
  web: WebClient,
): Promise<McpScopesResult> {
  try {
    const { scopes } = await readProtectedResource(endpoint, web);
    const message =
      scopes.length > 0
        ? "Select the permissions to request."
        : "This server does not advertise scopes.";
    return { scopes, message };
  } catch {
    return { scopes: [], message: "Could not discover scopes." };
  }
}

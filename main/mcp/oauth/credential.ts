/*
 * Turns a service's credential into text for storage and back, and builds an OAuth credential from
 * a token response. Whether an OAuth credential is being read, written or freshly issued, it
 * passes through `requireCredential`, so the same limits hold on the way in and out. The prefix of
 * a stored text decides how it is read, and text with neither prefix is tried as a bearer token.
 * Encoding writes the compact form, so a legacy credential changes form when it is next encoded.
 */
import { isPlainObject, isString } from "../../../common/checks";
import { requireHttpsUrl, requireMcpUrl } from "../endpoint-url";

/** What a browser sign-in has brought, and what it takes to renew it. */
export interface McpOAuthCredential {
  kind: "oauth";
  accessToken: string;
  refreshToken: string | null;
  /** In milliseconds since 1970; null when unknown. */
  expiresAt: number | null;
  tokenEndpoint: string;
  clientId: string | null;
  /** What the tokens are for. */
  resource: string | null;
}

/** A credential that the user has pasted is nothing but its token. */
type McpCredential = { kind: "bearer"; accessToken: string } | McpOAuthCredential;

/**
 * Counts UTF-8 bytes of the whole text, prefix included. The field limits don't replace it: the
 * two tokens alone may have 4096 + 8192 = 12,288 characters, and some characters take three bytes.
 */
export const MAX_CREDENTIAL_BYTES = 16 * 1024;
export const TOO_LARGE = "OAuth credentials are too large to store securely.";

// The text of a credential begins with one of these, or else is a bearer token.
const COMPACT_PREFIX = "vantor-mcp-oauth-v2:";
/** Only read: earlier versions wrote it. */
const LEGACY_PREFIX = "vantor-mcp-oauth-v1:";

/**
 * Empty text fails because the pattern wants at least one character; line breaks and NUL fail too,
 * while spaces pass.
 */
function isToken(value: unknown, maxLength = 4096): value is string {
  return isString(value) && /^[^\r\n\0]+$/.test(value) && value.length <= maxLength;
}

export const requireTokenEndpoint = (url: unknown) => requireMcpUrl(url, "Rejected token endpoint");

function requireCredential(fields: Record<string, unknown>): McpOAuthCredential {
  const { accessToken, refreshToken, expiresAt, tokenEndpoint, clientId, resource } = fields;
  const isMoment = Number.isSafeInteger(expiresAt) && Number(expiresAt) > 0;
  // A missing member is undefined, not null, and is refused. What is unknown has to be stated as
  // null.
  const isSound =
    isToken(accessToken) &&
    (refreshToken === null || isToken(refreshToken, 8192)) &&
    (expiresAt === null || isMoment);
  // `mcpRefreshFailure` compares this text to decide that the user must sign in again, so the
  // wording has to change in both places.
  if (!isSound) throw new Error("Invalid stored credential");
  const endpoint = requireTokenEndpoint(tokenEndpoint);
  const isClient = isString(clientId) && /^[^\r\n]{1,256}$/.test(clientId);
  if (clientId !== null && !isClient) throw new Error("Invalid stored credential");
  if (resource !== null && !isString(resource)) throw new Error("Rejected MCP URL");
  return {
    kind: "oauth",
    accessToken,
    refreshToken,
    expiresAt: expiresAt as number | null,
    tokenEndpoint: endpoint,
    clientId: clientId as string | null,
    resource: resource === null ? null : requireHttpsUrl(resource),
  };
}

export function encodeOAuthCredential(credential: McpOAuthCredential): string {
  // Checked before writing, so that nothing is stored which decoding would then refuse. The spread
  // also makes a plain object type that fits `Record`, which an interface does not.
  const { accessToken, refreshToken, expiresAt, tokenEndpoint, clientId, resource } =
    requireCredential({ ...credential });
  // The order is the format: `decodeCompact` takes the six members by position, so moving one
  // would give stored texts another meaning.
  const members = [accessToken, refreshToken, expiresAt, tokenEndpoint, clientId, resource];
  const text = COMPACT_PREFIX + JSON.stringify(members);
  if (Buffer.byteLength(text) > MAX_CREDENTIAL_BYTES) throw new Error(TOO_LARGE);
  return text;
}

/** Nothing for a text that is none. */
export function decodeCredential(text: string): McpCredential | undefined {
  try {
    if (text.startsWith(COMPACT_PREFIX)) return decodeCompact(text.slice(COMPACT_PREFIX.length));
    if (text.startsWith(LEGACY_PREFIX)) return decodeLegacy(text.slice(LEGACY_PREFIX.length));
  } catch {
    // Broken JSON and refused fields both end here. Without this return a damaged OAuth text would
    // go on to the last line and could pass for a bearer token.
    return undefined;
  }
  return isToken(text) ? { kind: "bearer", accessToken: text } : undefined;
}

function decodeCompact(json: string): McpOAuthCredential | undefined {
  const members: unknown = JSON.parse(json);
  if (!Array.isArray(members) || members.length !== 6) return undefined;
  const [accessToken, refreshToken, expiresAt, tokenEndpoint, clientId, resource] = members;
  return requireCredential({
    accessToken,
    refreshToken,
    expiresAt,
    tokenEndpoint,
    clientId,
    resource,
  });
}

function decodeLegacy(text: string): McpOAuthCredential | undefined {
  // Node skips characters that are not base64url instead of failing, so damage shows up in
  // `JSON.parse` or in the checks after it.
  const fields: unknown = JSON.parse(Buffer.from(text, "base64url").toString("utf8"));
  const isOurs = isPlainObject(fields) && fields.kind === "oauth" && fields.version === 1;
  return isOurs ? requireCredential(fields) : undefined;
}

/** Reads what an authorization server answers to a code or a refresh token. */
export function credentialFromTokenResponse(
  response: Record<string, unknown>,
  place: Pick<McpOAuthCredential, "tokenEndpoint" | "clientId" | "resource">,
  previousRefreshToken: string | null,
  now: number,
): McpOAuthCredential {
  // The default applies when the server leaves the member out, and then the previous token is
  // kept. An explicit null is not replaced, and fails the check below.
  const { access_token: accessToken, refresh_token: refreshToken = previousRefreshToken } =
    response;
  const isRefreshable = "refresh_token" in response;
  if (!isToken(accessToken) || (isRefreshable && !isToken(refreshToken, 8192))) {
    throw new Error("Token exchange failed");
  }
  const expiresAt = expiryOf(response.expires_in, now);
  return requireCredential({ accessToken, refreshToken, expiresAt, ...place });
}

const LONGEST_LIFE_SECONDS = 365 * 24 * 60 * 60;

/**
 * Takes a number or a text of up to nine digits; anything else means an unknown expiry. With `now`
 * at 1,000,000, "3600" gives 1,000,000 + 3,600,000 = 4,600,000. JSON such as 1e999 parses to
 * infinity, hence that test.
 */
function expiryOf(expiresIn: unknown, now: number): number | null {
  const isDigits = isString(expiresIn) && /^\d{1,9}$/.test(expiresIn);
  const seconds = isDigits ? Number(expiresIn) : expiresIn;
  if (typeof seconds !== "number" || !(seconds > 0) || seconds === Number.POSITIVE_INFINITY) {
    return null;
  }
  // The cap keeps a huge number from leaving the range of exact integers, and rounding is needed
  // because `requireCredential` refuses fractions: 1.2345 seconds would add 1234.5.
  return Math.round(now + Math.min(seconds, LONGEST_LIFE_SECONDS) * 1000);
}

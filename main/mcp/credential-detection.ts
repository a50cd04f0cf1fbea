import { parseUrl } from "../../common/url";

/**
 * Credentials of outside servers belong in the keyring. An address or a command line would be
 * stored in the clear and shown on the settings page.
 */

const SENSITIVE_NAMES = new Set([
  "token",
  "access-token",
  "auth-token",
  "refresh-token",
  "id-token",
  "bearer",
  "bearer-token",
  "api-key",
  "apikey",
  "x-api-key",
  "secret",
  "client-secret",
  "password",
  "passwd",
  "pwd",
  "pass",
  "auth",
  "authorization",
  "credential",
  "credentials",
  "private-token",
]);
const SENSITIVE_ENDING = /-(?:token|secret|password|passwd|api-key|apikey|credentials?)$/;
/** In a command these are ordinary options. */
const SENSITIVE_IN_URL = ["sig", "signature", "sas", "session", "sessionid", "session-id", "sid"];

const HARMLESS_VALUES = new Set([
  "",
  "none",
  "false",
  "true",
  "off",
  "on",
  "no",
  "yes",
  "basic",
  "oauth",
  "env",
  "prompt",
  "stdin",
  "enabled",
  "disabled",
  "0",
  "1",
]);
/** `$TOKEN`, `${TOKEN}`, `%TOKEN%` and `<token>` stand for something that is not there. */
const PLACEHOLDER = /^(?:\$\{?[A-Za-z_]\w*\}?|%[A-Za-z_]\w*%|<[^>]*>)$/;

const CREDENTIAL_SHAPES = [
  /\bbearer\s+[\w.~+/=-]{8,}/i,
  /\bBasic\s+[A-Za-z0-9+/=]{8,}/,
  /\bsk-(?:ant-|proj-)?[\w-]{16,}/,
  /\bgh[pousr]_[A-Za-z0-9]{20,}/,
  /\bgithub_pat_\w{20,}/,
  /\bglpat-[\w-]{16,}/,
  /\bxox[bapors]-[A-Za-z0-9-]{10,}/,
  /\bAKIA[A-Z0-9]{16}\b/,
  /\bAIza[\w-]{30,}/,
  /\bnpm_[\w-]{30,}/,
  /\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}/,
  /-----BEGIN (?:[A-Z0-9]+ )*PRIVATE KEY-----/,
];
const HEADER_LINE =
  /^[A-Za-z0-9-]*(?:authorization|api-key|apikey|token|secret|password)[A-Za-z0-9-]*\s*:\s*\S{4,}/i;

function isSensitiveName(name: string, { url = false } = {}): boolean {
  const plain = name.trim().replace(/^-+/, "").replaceAll("_", "-").toLowerCase();
  return (
    SENSITIVE_NAMES.has(plain) ||
    SENSITIVE_ENDING.test(plain) ||
    (url && SENSITIVE_IN_URL.includes(plain))
  );
}

function isHarmless(value: string): boolean {
  const trimmed = value.trim();
  return HARMLESS_VALUES.has(trimmed.toLowerCase()) || PLACEHOLDER.test(trimmed);
}

function looksLikeCredential(text: string): boolean {
  return CREDENTIAL_SHAPES.some((shape) => shape.test(text)) || HEADER_LINE.test(text.trim());
}

/** Where in the address it stands. */
function findUrlCredential(text: string): string | undefined {
  const url = parseUrl(text);
  if (!url) return undefined;
  if (url.password !== "") return "user information";
  const fragment = new URLSearchParams(url.hash.replace(/^#/, ""));
  return (
    findParameter("query parameter", url.searchParams) ??
    findParameter("fragment parameter", fragment) ??
    (looksLikeCredential(decoded(url.pathname)) ? "path" : undefined)
  );
}

function findParameter(kind: string, parameters: URLSearchParams): string | undefined {
  for (const [name, value] of parameters) {
    if (isHarmless(value)) continue;
    const isLongKey = name.toLowerCase() === "key" && value.trim().length >= 16;
    if (isLongKey || isSensitiveName(name, { url: true })) return `${kind} "${name}"`;
    if (looksLikeCredential(value)) return `${kind} "${name}" value`;
  }
  return undefined;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const ASSIGNMENT = /^-{0,2}([A-Za-z][\w.-]*)=(.*)$/s;
const OPTION = /^--?[A-Za-z][\w-]*$/;

/** Arguments are counted from 1, behind the program. */
function findCommandCredential([, ...args]: readonly string[]): string | undefined {
  for (const [index, argument] of args.entries()) {
    const place = findInArgument(argument, args[index + 1]);
    if (place !== undefined) return `argument ${index + 1}${place}`;
  }
  return undefined;
}

function findInArgument(argument: string, next = ""): string | undefined {
  const [, name = "", value = ""] = ASSIGNMENT.exec(argument) ?? [];
  if (!isHarmless(value)) {
    if (isSensitiveName(name)) return ` (${name})`;
    if (looksLikeCredential(value)) return ` (${name} value)`;
  }
  const isSecretNext =
    !next.startsWith("-") &&
    !isHarmless(next) &&
    (next.trim().length >= 8 || looksLikeCredential(next));
  if (OPTION.test(argument) && isSensitiveName(argument) && isSecretNext) {
    return ` (${argument.replace(/^-+/, "")})`;
  }
  const address = [argument, value].find((text) => /^[A-Za-z][A-Za-z0-9+.-]*:\/\//.test(text));
  const inUrl = address && findUrlCredential(address);
  if (inUrl) return ` (URL ${inUrl})`;
  return looksLikeCredential(argument) ? "" : undefined;
}

export function requireNoUrlCredential(url: string): void {
  const place = findUrlCredential(url);
  if (place === undefined) return;
  throw new Error(
    `This URL contains a credential (${place}). Remove it and use the access token field instead.`,
  );
}

export function requireNoCommandCredential(command: readonly string[]): void {
  const place = findCommandCredential(command);
  if (place === undefined) return;
  throw new Error(
    `This command contains a credential (${place}). Remove it from the command and store it in the Keyring.`,
  );
}

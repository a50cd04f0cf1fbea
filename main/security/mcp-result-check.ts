import { isPlainObject } from "../../common/checks";
import { highEntropyValue, shannonEntropy } from "../../common/secrets/high-entropy";
import { credentialsIn, HIGH_ENTROPY } from "../../common/secrets/secret-detectors";
import { parseUrl } from "../../common/url";
import { labelledCredentialFound } from "./labelled-credentials";

/** Which rule fired where in a tool's result. It never carries the matched value. */
export interface McpResultDiagnostic {
  ruleId: string;
  /** "$" for the whole result, then ".name" and "[index]". */
  fieldPath: string;
  valueType: JsonType;
  classification: "protected";
  shape?: McpValueShape;
}

type JsonType = "null" | "array" | "string" | "number" | "boolean" | "object";

/** Enough to judge a false alarm by, without a single character of the value. */
interface McpValueShape {
  length: number;
  charset: "hex" | "base64url" | "alphanumeric" | "base64" | "other";
  upper: boolean;
  lower: boolean;
  digit: boolean;
  symbol: boolean;
  entropy: number;
}

const MAX_NODES = 2048;
const MAX_DEPTH = 16;
const MAX_DIAGNOSTICS = 32;

/** What a server wants to be asked for next looks random, and opens nothing by itself. */
const PAGE_MARK = /(?:\.cursor|Cursor|_cursor)$/;

const LABELLED_CREDENTIAL = "content.labelled_credential";
const STRUCTURE_LIMIT = "content.structure_limit";

/** Looks for credentials in the result of an outside tool before an agent gets it. */
export function classifyMcpResult(text: string): {
  protected: boolean;
  diagnostics: McpResultDiagnostic[];
} {
  const diagnostics = checkResult(text);
  return { protected: diagnostics.length > 0, diagnostics };
}

function checkResult(text: string): McpResultDiagnostic[] {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return checkPlainText(text);
  }
  return checkJson(value);
}

function checkPlainText(text: string): McpResultDiagnostic[] {
  const rules: string[] = [];
  for (const { id, value } of credentialsIn(text)) {
    if (rules.length === MAX_DIAGNOSTICS) break;
    if (id !== HIGH_ENTROPY || !isHarmlessUrl(value)) rules.push(id);
  }
  // Some servers write the line breaks of their text as "\n".
  const texts = [text, text.replaceAll("\\n", "\n")];
  if (rules.length < MAX_DIAGNOSTICS && texts.some(labelledCredentialFound)) {
    rules.push(LABELLED_CREDENTIAL);
  }
  return rules.map((rule) => diagnostic(rule, "$", "string"));
}

function checkJson(result: unknown): McpResultDiagnostic[] {
  const diagnostics = new Map<string, McpResultDiagnostic>();
  let visited = 0;

  function add(rule: string, path: string, type: JsonType, shape?: McpValueShape) {
    const key = `${rule}\n${path}`;
    if (diagnostics.size < MAX_DIAGNOSTICS && !diagnostics.has(key)) {
      diagnostics.set(key, diagnostic(rule, path, type, shape));
    }
  }

  function visit(value: unknown, path: string, depth: number) {
    if (diagnostics.size === MAX_DIAGNOSTICS) return;
    if (depth > MAX_DEPTH || visited === MAX_NODES) {
      add(STRUCTURE_LIMIT, path, jsonType(value));
      return;
    }
    visited += 1;
    if (typeof value === "string") checkString(value, path);
    else if (Array.isArray(value)) {
      for (const [index, element] of value.entries()) {
        visit(element, `${path}[${index}]`, depth + 1);
      }
    } else if (isPlainObject(value)) {
      for (const [name, member] of Object.entries(value)) visitMember(name, member, path, depth);
    }
  }

  /** Tokens are at times the names of what they belong to, whatever the value is. */
  function visitMember(name: string, value: unknown, parent: string, depth: number) {
    const rules = rulesFor(name);
    // Names are shown in logs: one that could be a secret, or is no plain name, isn't.
    const isShown = rules.size === 0 && /^[A-Za-z_][\w-]{0,31}$/.test(name);
    const path = `${parent}.${isShown ? name : "<field>"}`;
    for (const rule of rules) add(rule, path, "string");
    visit(value, path, depth + 1);
  }

  function checkString(value: string, path: string) {
    for (const rule of rulesFor(value)) {
      if (rule === HIGH_ENTROPY && PAGE_MARK.test(path)) continue;
      const isShaped = rule === HIGH_ENTROPY || rule === "content.provider_credential";
      add(rule, path, "string", isShaped ? mcpValueShape(value) : undefined);
    }
    if (labelledCredentialFound(value)) add(LABELLED_CREDENTIAL, path, "string");
  }

  visit(result, "$", 0);
  return [...diagnostics.values()];
}

/**
 * In quotes the text as a whole may be a credential. It is read as it is too: escaped quotes would
 * hide those that it holds.
 */
function rulesFor(text: string): Set<string> {
  const found = credentialsIn(`${text}\n${JSON.stringify([text])}`);
  const rules = new Set(Array.from(found, ({ id }) => id));
  if (/\s/.test(text)) rules.delete(HIGH_ENTROPY);
  return rules;
}

function diagnostic(
  ruleId: string,
  fieldPath: string,
  valueType: JsonType,
  shape?: McpValueShape,
): McpResultDiagnostic {
  return { ruleId, fieldPath, valueType, classification: "protected", ...(shape && { shape }) };
}

function jsonType(value: unknown): JsonType {
  if (value === null) return "null";
  return Array.isArray(value) ? "array" : (typeof value as JsonType);
}

function mcpValueShape(value: string): McpValueShape {
  return {
    length: value.length,
    charset: charsetOf(value),
    upper: /[A-Z]/.test(value),
    lower: /[a-z]/.test(value),
    digit: /[0-9]/.test(value),
    symbol: /[^A-Za-z0-9]/.test(value),
    entropy: Math.round(shannonEntropy(value) * 10) / 10,
  };
}

function charsetOf(value: string): McpValueShape["charset"] {
  if (/^[0-9a-f]+$/i.test(value)) return "hex";
  if (/^[\w-]+$/.test(value)) return /[_-]/.test(value) ? "base64url" : "alphanumeric";
  return /^[A-Za-z0-9+/]+={0,2}$/.test(value) ? "base64" : "other";
}

const URL_LITERAL = /^(?:[A-Za-z_][\w.-]{0,63}=|(?:curl|wget|open)\s+)?(https?:\/\/(\S+))$/;
const URL_TEMPLATE = /\$\{[A-Za-z_]\w*\}|\{\{[A-Za-z_][\w-]*\}\}|<[A-Za-z_][\w-]*>/g;
const CREDENTIAL_QUERY_NAME =
  /(?:^|[_-])(?:(?:api|access|private)[_-]?key|auth|authorization|code|credential|jwt|password|passwd|secret|session|sig|signature|token)(?:$|[_-])/i;

/** An address on this machine, or one with gaps to fill in, that carries no credential. */
function isHarmlessUrl(literal: string): boolean {
  const [, address = "", rest = ""] = URL_LITERAL.exec(literal) ?? [];
  if (address === "" || /https?:\/\//.test(rest)) return false;
  const filled = address.replace(URL_TEMPLATE, (_template, offset: number) =>
    /^https?:\/\/[^/]*:$/.test(address.slice(0, offset)) ? "443" : "placeholder",
  );
  const url = /[$<>{}]/.test(filled) ? undefined : parseUrl(filled);
  if (!url || url.username || url.password || url.hash) return false;
  const query = [...url.searchParams];
  const pieces = [url.host, ...url.pathname.split("/"), ...query.map(([, value]) => value)];
  const isLocal = ["localhost", "127.0.0.1", "[::1]"].includes(url.hostname);
  return (
    (isLocal || filled !== address) &&
    !query.some(([name]) => CREDENTIAL_QUERY_NAME.test(name)) &&
    !pieces.some(highEntropyValue)
  );
}

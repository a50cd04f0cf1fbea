import { hasExactKeys } from "../../common/checks";
import type { SecretScope } from "../../common/keyring";

/** No two secrets have the same name, scope and project. */
export interface StoredSecret {
  name: string;
  scope: SecretScope;
  /** Null for the global scope. */
  projectId: string | null;
  description: string;
  /** Filled with zeros by its owner at the end. */
  value: Buffer;
}

const VALUE_KEY = Buffer.from('"value"');
const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const U = 0x75;
const FIRST_PRINTABLE = 0x20;

/*
 * The secrets are written as JSON, but their values never become texts on the way: nobody can
 * overwrite a text, and a lock would leave it in memory.
 */

export function encodeSecrets(secrets: readonly StoredSecret[]): Buffer {
  const records = secrets.map(({ name, scope, projectId, description, value }, index) => {
    const rest = JSON.stringify({ name, scope, projectId, description }).slice(0, -1);
    return [
      Buffer.from(`${index > 0 ? "," : ""}${rest},"value":"`),
      escaped(value),
      Buffer.from('"}'),
    ];
  });
  const pieces = [Buffer.from('{"secrets":['), ...records.flat(), Buffer.from("]}")];
  const json = Buffer.concat(pieces);
  for (const piece of pieces) piece.fill(0);
  return json;
}

/** Throws when this is no list of secrets. */
export function decodeSecrets(json: Buffer): StoredSecret[] {
  const { rest, values } = cutValues(json);
  try {
    const content: unknown = JSON.parse(rest);
    if (!hasExactKeys(content, ["secrets"]) || !Array.isArray(content.secrets)) throw new Error();
    const secrets = content.secrets.map((record, index) => parseRecord(record, index, values));
    const identities = secrets.map(({ name, scope, projectId }) =>
      JSON.stringify([name, scope, projectId]),
    );
    if (new Set(identities).size !== secrets.length) throw new Error();
    return secrets;
  } catch {
    for (const value of values) value.fill(0);
    throw new Error("Not a list of secrets");
  }
}

/** The JSON with its values taken out: their numbers stand in their places. */
function cutValues(json: Buffer): { rest: string; values: Buffer[] } {
  const values: Buffer[] = [];
  let rest = "";
  let copied = 0;
  let at = json.indexOf(VALUE_KEY);
  while (at >= 0) {
    const behind = at + VALUE_KEY.length;
    const start = json.indexOf(QUOTE, behind);
    // A secret may be called "value", too.
    const isKey = start >= 0 && /^\s*:\s*$/.test(json.toString("latin1", behind, start));
    if (isKey) {
      const end = endOfString(json, start);
      rest += json.toString("utf8", copied, start) + values.length;
      values.push(unescaped(json.subarray(start + 1, end)));
      copied = end + 1;
    }
    at = json.indexOf(VALUE_KEY, isKey ? copied : behind);
  }
  return { rest: rest + json.toString("utf8", copied), values };
}

/** The place of its closing quote. */
function endOfString(json: Buffer, start: number): number {
  let at = start + 1;
  while (at < json.length && json[at] !== QUOTE) at += json[at] === BACKSLASH ? 2 : 1;
  return at;
}

function escaped(value: Buffer): Buffer {
  const text = Buffer.alloc(6 * value.length);
  let length = 0;
  for (const byte of value) {
    if (byte < FIRST_PRINTABLE) {
      length += text.write(`\\u${byte.toString(16).padStart(4, "0")}`, length);
    } else {
      if (byte === QUOTE || byte === BACKSLASH) length = text.writeUInt8(BACKSLASH, length);
      length = text.writeUInt8(byte, length);
    }
  }
  return text.subarray(0, length);
}

function unescaped(text: Buffer): Buffer {
  const value = Buffer.alloc(text.length);
  let length = 0;
  let at = 0;
  while (at < text.length) {
    const start = at;
    // Together: two of them can stand for one character.
    while (text[at] === BACKSLASH) at += text[at + 1] === U ? 6 : 2;
    if (at > start) {
      length += value.write(JSON.parse(`"${text.toString("latin1", start, at)}"`), length);
    } else {
      length = value.writeUInt8(text.readUInt8(at), length);
      at += 1;
    }
  }
  return value.subarray(0, length);
}

function parseRecord(record: unknown, index: number, values: readonly Buffer[]): StoredSecret {
  const value = values[index];
  if (value && hasExactKeys(record, ["name", "scope", "projectId", "description", "value"])) {
    const { name, scope, projectId, description } = record;
    const isGlobal = scope === "global" && projectId === null;
    const isOfProject = scope === "project" && typeof projectId === "string";
    const isText = typeof name === "string" && typeof description === "string";
    if (isText && record.value === index && (isGlobal || isOfProject)) {
      return { name, scope, projectId, description, value };
    }
  }
  throw new Error();
}

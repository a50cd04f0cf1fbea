/**
 * What crosses between page and main process: JSON, plus what JSON loses. Undefined (also as a
 * key's value), bytes and numbers that are not finite stand as texts that begin with NUL and a
 * letter; a text that itself begins with NUL gets another one in front.
 */
const MARK = "\0";
/** How the mark looks in JSON text. */
const WRITTEN_MARK = "\\u0000";

export function encodeWire(value: unknown): string {
  return JSON.stringify(value, function (this: Record<string, unknown>, key, prepared) {
    // `prepared` has been through toJSON, which Node's buffers have.
    const original = this[key];
    if (original instanceof Uint8Array) return `${MARK}b${toBase64(original)}`;
    if (typeof prepared === "string") return prepared.startsWith(MARK) ? MARK + prepared : prepared;
    if (prepared === undefined) return `${MARK}u`;
    if (typeof prepared === "number" && !Number.isFinite(prepared)) return `${MARK}n${prepared}`;
    return prepared;
  });
}

export function decodeWire(text: string): unknown {
  const value: unknown = JSON.parse(text);
  return text.includes(WRITTEN_MARK) ? restored(value) : value;
}

function restored(value: unknown): unknown {
  if (typeof value === "string") return value.startsWith(MARK) ? unmarked(value) : value;
  if (typeof value !== "object" || value === null) return value;
  // In place: a reviver could not leave an undefined value behind.
  const holder = value as Record<string, unknown>;
  for (const key of Object.keys(holder)) holder[key] = restored(holder[key]);
  return value;
}

function unmarked(text: string): unknown {
  const rest = text.slice(2);
  if (text[1] === "u") return undefined;
  if (text[1] === "n") return Number(rest);
  if (text[1] === "b") return fromBase64(rest);
  return text.slice(1);
}

const BASE64_PIECE = 0x6000;

function toBase64(bytes: Uint8Array): string {
  const pieces = [];
  for (let start = 0; start < bytes.length; start += BASE64_PIECE) {
    pieces.push(btoa(String.fromCharCode(...bytes.subarray(start, start + BASE64_PIECE))));
  }
  return pieces.join("");
}

function fromBase64(text: string): Uint8Array {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}

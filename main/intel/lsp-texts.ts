import { isPlainObject, wholeNumber } from "../../common/checks";
import { MAX_POSITION, type TextRange } from "../../common/language-features";

/** Everything but tabs and line breaks. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
const CONTROL_CHARACTERS = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g;

/** What a server says, as a text that can be shown; empty for anything else than a text. */
export function plainText(value: unknown, cap: number): string {
  return readText(value).slice(0, cap);
}

/** What a server says, as `plainText` shows it; null where nothing is left. */
export function plainTextOrNull(value: unknown, cap: number): string | null {
  return plainText(value, cap) || null;
}

/** Whether `plainText` leaves something out. */
export function isCut(value: unknown, cap: number): boolean {
  return readText(value).length > cap;
}

function readText(value: unknown) {
  return typeof value === "string" ? value.replace(CONTROL_CHARACTERS, "").trim() : "";
}

const isPosition = wholeNumber(0, MAX_POSITION);

export function positionNumber(value: unknown): number | null {
  return isPosition(value) ? value : null;
}

/** What stands at a path of keys, if anything does. */
export function valueAt(value: unknown, ...keys: string[]): unknown {
  return keys.reduce(
    (found, key) => (isPlainObject(found) && Object.hasOwn(found, key) ? found[key] : undefined),
    value,
  );
}

/** Nothing for a range that is incomplete. */
export function readRange(range: unknown): TextRange | undefined {
  const startLine = positionNumber(valueAt(range, "start", "line"));
  const startCharacter = positionNumber(valueAt(range, "start", "character"));
  const endLine = positionNumber(valueAt(range, "end", "line"));
  const endCharacter = positionNumber(valueAt(range, "end", "character"));
  if (startLine === null || startCharacter === null) return undefined;
  if (endLine === null || endCharacter === null) return undefined;
  return { startLine, startCharacter, endLine, endCharacter };
}

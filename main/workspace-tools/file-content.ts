import { createHash } from "node:crypto";

const MAX_LINE_BYTES = 16 * 1024;

/** Tells a text from another, whichever way its lines end. */
export function contentVersion(text: string): string {
  return createHash("sha256").update(text.replaceAll("\r\n", "\n")).digest("hex");
}

/** Longer lines hold no text that a model could work with. */
export function hasLongLine(text: string): boolean {
  return text.split("\n").some((line) => Buffer.byteLength(line) > MAX_LINE_BYTES);
}

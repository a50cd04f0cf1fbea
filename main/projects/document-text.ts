import { createHash } from "node:crypto";
import { DOCUMENT_REFUSALS, type NewlineStyle } from "../../common/documents";

/** A file with a NUL byte among these is taken for a binary one. */
const BINARY_SCAN_BYTES = 8 * 1024;
const BYTE_ORDER_MARK = Buffer.from([0xef, 0xbb, 0xbf]);

interface DecodedText {
  text: string;
  newline: NewlineStyle;
  bom: boolean;
}

/** Lenient decoding replaces what is not valid UTF-8: good enough to look at, not to save. */
export function decodeDocumentText(bytes: Buffer, { lenient = false } = {}): DecodedText {
  if (bytes.subarray(0, BINARY_SCAN_BYTES).includes(0)) {
    throw new Error(DOCUMENT_REFUSALS.noText);
  }
  const bom = bytes.subarray(0, BYTE_ORDER_MARK.length).equals(BYTE_ORDER_MARK);
  const text = decodeUtf8(bom ? bytes.subarray(BYTE_ORDER_MARK.length) : bytes, lenient);
  return { text, newline: classifyNewline(text), bom };
}

function decodeUtf8(bytes: Buffer, lenient: boolean) {
  try {
    // A second mark is text like any other.
    return new TextDecoder("utf-8", { fatal: !lenient, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new Error(DOCUMENT_REFUSALS.otherEncoding);
  }
}

function classifyNewline(text: string): NewlineStyle {
  const bareCarriageReturn = /\r(?!\n)/.test(text);
  if (!text.includes("\r\n")) return bareCarriageReturn ? "mixed" : "lf";
  return bareCarriageReturn || /(?<!\r)\n/.test(text) ? "mixed" : "crlf";
}

export function encodeDocumentText(text: string, newline: NewlineStyle, bom: boolean): Buffer {
  const lineEnd = { lf: "\n", crlf: "\r\n", mixed: undefined }[newline];
  const body = Buffer.from(lineEnd ? text.replace(/\r\n?|\n/g, lineEnd) : text);
  return bom ? Buffer.concat([BYTE_ORDER_MARK, body]) : body;
}

export function revisionOf(bytes: Buffer): string {
  return createHash("sha256").update(bytes).digest("hex");
}

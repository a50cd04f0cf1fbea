import { parseForeignJson } from "./parse-json";

export const MCP_RESULT_MAX_BYTES = 16_000;

const MARKER = "_vantor_truncated";
const MAX_DEPTH = 24;
const MAX_CUT_LISTS = 8;

/**
 * A result that is short enough for an agent. A list in a JSON document loses entries from its end,
 * and a marker counts them; other text is cut. Nothing when it can't be shortened.
 */
export function boundMcpResultText(
  text: string,
  maxBytes = MCP_RESULT_MAX_BYTES,
): string | undefined {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  const document = parseJsonDocument(text);
  return document ? shortenDocument(document, maxBytes) : truncateUtf8(text, maxBytes);
}

export function parseJsonDocument(text: string): object | undefined {
  if (!/^\s*[{[]/.test(text)) return undefined;
  try {
    return parseForeignJson(text) as object;
  } catch {
    return undefined;
  }
}

/** Cuts between two characters, never within one. */
function truncateUtf8(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text, "utf8");
  let end = maxBytes;
  while (end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end -= 1;
  return bytes.toString("utf8", 0, end);
}

/** A list in a document, measured once. */
interface FoundList {
  entries: unknown[];
  /** `sizes[n]` is what its first n entries take, commas included. */
  sizes: number[];
  /** In characters: the longest is shortened first. */
  length: number;
  parent: FoundList | undefined;
}

function shortenDocument(document: object, maxBytes: number): string | undefined {
  Reflect.deleteProperty(document, MARKER);
  const { bytes, lists } = measure(document);
  lists.sort((one, other) => other.length - one.length);

  let size = bytes;
  let omittedBefore = 0;
  const emptied = new Set<FoundList | undefined>();
  for (const list of lists.slice(0, MAX_CUT_LISTS)) {
    const { entries, sizes, parent } = list;
    // It went with the list that it is in.
    if (emptied.has(parent)) {
      emptied.add(list);
      continue;
    }
    const all = entries.length;
    const omittedWith = (keep: number) => omittedBefore + all - keep;
    const fits = (keep: number) => {
      const isOnly = keep === 0 && entries === document;
      const left = size - (sizes[all] ?? 0) + (sizes[keep] ?? 0);
      return left + markerSize(document, omittedWith(keep), isOnly) <= maxBytes;
    };
    const keep = largestThat(fits, all);
    if (fits(keep)) {
      entries.length = keep;
      // It was only written too widely: what is whole is not handed on in another form.
      return omittedWith(keep) > 0 ? withMarker(document, omittedWith(keep)) : undefined;
    }
    omittedBefore = omittedWith(0);
    size -= sizes[all] ?? 0;
    entries.length = 0;
    emptied.add(list);
  }
  return undefined;
}

/** Between 0 and `most`. What fits also fits with less; 0 is not tried. */
function largestThat(fits: (count: number) => boolean, most: number): number {
  let low = 0;
  let high = most;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}

const markerOf = (omittedItems: number) => ({ [MARKER]: { omittedItems } });

function withMarker(document: object, omitted: number): string {
  const marker = markerOf(omitted);
  return JSON.stringify(
    Array.isArray(document) ? [...document, marker] : { ...document, ...marker },
  );
}

function markerSize(document: object, omitted: number, isOnly: boolean): number {
  if (omitted === 0) return 0;
  const size = JSON.stringify(markerOf(omitted)).length + Number(!isOnly);
  // In an object it has no braces of its own.
  return Array.isArray(document) ? size : size - 2;
}

/** The size of a document as JSON, and the lists in it from the top down. */
function measure(document: object): { bytes: number; lists: FoundList[] } {
  const lists: FoundList[] = [];

  function visit(value: unknown, depth: number, parent: FoundList | undefined): Size {
    if (typeof value !== "object" || value === null || depth > MAX_DEPTH) return sizeOf(value);
    if (!Array.isArray(value)) {
      const members = Object.entries(value).map(([name, member]) => {
        const [key, inside] = [sizeOf(name), visit(member, depth + 1, parent)];
        return { bytes: key.bytes + 1 + inside.bytes, length: key.length + 1 + inside.length };
      });
      return sumOf(members);
    }
    const list: FoundList = { entries: value, sizes: [0], length: 0, parent };
    lists.push(list);
    const entries = value.map((entry) => visit(entry, depth + 1, list));
    let bytes = 0;
    for (const [index, entry] of entries.entries()) {
      bytes += entry.bytes + Number(index > 0);
      list.sizes.push(bytes);
    }
    const size = sumOf(entries);
    list.length = size.length;
    return size;
  }

  const { bytes } = visit(document, 0, undefined);
  return { bytes, lists };
}

interface Size {
  bytes: number;
  /** In UTF-16 units. */
  length: number;
}

function sizeOf(value: unknown): Size {
  const text = JSON.stringify(value);
  return { bytes: Buffer.byteLength(text), length: text.length };
}

/** Of a list or an object: its parts with commas and brackets. */
function sumOf(parts: readonly Size[]): Size {
  const marks = 2 + Math.max(0, parts.length - 1);
  return {
    bytes: parts.reduce((sum, { bytes }) => sum + bytes, marks),
    length: parts.reduce((sum, { length }) => sum + length, marks),
  };
}

import { parsedObject } from "../../common/json";

/**
 * Writes a JSON document that is one long list after a few fields. Such a file grows with every chat
 * and is saved several times a second while agents work. Records are never changed in place, so the
 * text of each is kept, and only records that are new since the last time are written out anew. The
 * document comes in pieces: after a year it is too long to be copied each time.
 */
export function createListDocument<R extends object>(
  listKey: string,
  /** What of a record is stored, in the order of the file. */
  view: (record: R) => object = (record) => record,
) {
  const written = new WeakMap<R, Buffer>();

  function textOf(record: R): Buffer {
    const known = written.get(record);
    if (known) return known;
    // Line feeds within texts are escaped: each one here begins a line of the document.
    const text = JSON.stringify(view(record), undefined, 2).replaceAll("\n", "\n    ");
    const body = Buffer.from(`    ${text}`);
    written.set(record, body);
    return body;
  }

  function documentOf(fields: object, records: readonly R[]): Buffer[] {
    const frame = `${JSON.stringify({ ...fields, [listKey]: [] }, undefined, 2)}\n`;
    if (records.length === 0) return [Buffer.from(frame)];
    const end = frame.lastIndexOf("]");
    const pieces = records.flatMap((record, index) => [index === 0 ? FIRST : NEXT, textOf(record)]);
    const [before, after] = [frame.slice(0, end), frame.slice(end)];
    return [Buffer.from(before), ...pieces, Buffer.from(`\n  ${after}`)];
  }

  /** The record stands in the file like this already. */
  function adopt(record: R, text: Buffer): void {
    written.set(record, text);
  }

  return { documentOf, adopt };
}

const FIRST = Buffer.from("\n");
const NEXT = Buffer.from(",\n");

/** Whether a file holds just this document. */
export function isWritten(document: readonly Buffer[], text: Buffer): boolean {
  let end = 0;
  const isSame = document.every((piece) => {
    const start = end;
    end += piece.length;
    return piece.equals(text.subarray(start, end));
  });
  return isSame && end === text.length;
}

/** Between two records. */
const BOUNDARY = Buffer.from("},\n    {");
const [BRACE = 0] = BOUNDARY;
const LAST = BOUNDARY.length - 1;
const DOCUMENT_END = "\n  ]\n}\n";

interface WrittenDocument {
  /** The fields before the list. */
  fields: unknown;
  /** The text of each record, found when it is asked for. */
  records: Iterable<Buffer>;
}

/**
 * Cuts a document into the texts of its records, which takes far less time than to parse the whole.
 * Nothing for one that was not written here. Nested records are indented more, and no text holds a line
 * feed, so that nothing else looks like the boundary of two.
 */
export function cutDocument(listKey: string, document: Buffer): WrittenDocument | undefined {
  const start = `\n  "${listKey}": [\n`;
  const at = document.indexOf(start);
  const end = document.length - DOCUMENT_END.length;
  const isOwn = at > 0 && document.subarray(Math.max(0, end)).equals(Buffer.from(DOCUMENT_END));
  if (!isOwn) return undefined;
  const fields = document.toString("utf8", 0, at).replace(/,$/, "");
  return {
    fields: parsedObject(`${fields}}`),
    records: recordsBetween(document, at + start.length, end),
  };
}

function* recordsBetween(document: Buffer, start: number, end: number) {
  let from = start;
  for (;;) {
    const next = boundaryFrom(document, from);
    if (next < 0) break;
    yield document.subarray(from, next + 1);
    from = next + "},\n".length;
  }
  yield document.subarray(from, end);
}

/** Looking for a single byte and then at what follows takes a third of the time of looking for all. */
function boundaryFrom(document: Buffer, from: number): number {
  let at = document.indexOf(BRACE, from);
  while (at >= 0 && !isBoundary(document, at)) at = document.indexOf(BRACE, at + 1);
  return at;
}

function isBoundary(document: Buffer, at: number): boolean {
  // Where a nested record begins, there is a space.
  if (document[at + LAST] !== BOUNDARY[LAST]) return false;
  return document.compare(BOUNDARY, 0, BOUNDARY.length, at, at + BOUNDARY.length) === 0;
}

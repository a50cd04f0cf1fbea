import { constants } from "node:buffer";

/** Only above it is a message looked into. A few pictures fit in. */
const LARGE_BYTES = 4 * 1024 * 1024;
const HEAD_BYTES = 100;

const PAUSED_REQUEST = Buffer.from('{"method":"Fetch.requestPaused",');
const UPLOAD_FIELDS = ["postData", "postDataEntries"];
const MOST_NAME_LENGTH = 20;
/** Where the request's own fields lie: in the message, its `params`, and their `request`. */
const REQUEST_DEPTH = 3;
const [QUOTE, BACKSLASH, COLON, COMMA] = Buffer.from('"\\:,');
const [OPEN_RECORD, CLOSE_RECORD, OPEN_LIST, CLOSE_LIST] = Buffer.from("{}[]");

/**
 * Takes the browser's messages out of the pipe, each ended by a zero byte. Of one that is longer than
 * any text can be, `lose` hears how it began.
 */
export function createPipeReader(receive: (text: string) => void, lose: (head: string) => void) {
  let pieces: Buffer[] = [];
  let length = 0;
  let isLarge = false;
  let filter = keepWhole;
  let lostHead: string | undefined;

  function add(piece: Buffer) {
    if (lostHead !== undefined) return void piece.fill(0);
    const rest = filter(piece);
    if (rest.length > 0) pieces.push(rest);
    length += rest.length;
    if (length > LARGE_BYTES && !isLarge) {
      isLarge = true;
      const start = join();
      const head = start.subarray(0, PAUSED_REQUEST.length);
      if (head.equals(PAUSED_REQUEST)) filter = createUploadFilter();
      add(start);
    } else if (length > constants.MAX_STRING_LENGTH) {
      lostHead = pieces[0]?.toString("latin1", 0, HEAD_BYTES) ?? "";
      forget();
    }
  }

  function join(): Buffer {
    const joined = Buffer.concat(pieces);
    forget();
    return joined;
  }

  /** They may hold what the user typed for the keyring. */
  function forget() {
    for (const piece of pieces) piece.fill(0);
    pieces = [];
    length = 0;
  }

  function finish() {
    const message = join();
    const text = message.toString();
    message.fill(0);
    const head = lostHead;
    isLarge = false;
    filter = keepWhole;
    lostHead = undefined;
    if (head === undefined) receive(text);
    else lose(head);
  }

  return (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      add(chunk.subarray(start, end));
      start = end + 1;
      finish();
    }
    if (start < chunk.length) add(chunk.subarray(start));
  };
}

const keepWhole = (piece: Buffer) => piece;

/**
 * The browser copies what a page sends into the message that tells of the request, and does so twice.
 * Nobody reads it there, so these texts become empty. The page also chooses what stands around them,
 * down to the names of headers: a field counts only by its place.
 */
function createUploadFilter() {
  let depth = 0;
  let isText = false;
  /** How far into the next piece the last sign reaches: a backslash takes the sign after it along. */
  let overhang = 0;
  let isUpload = false;
  /** The last text among the request's own fields, as far as it may be the name of one. */
  let name = "";

  function passSign(sign: number | undefined) {
    if (depth === REQUEST_DEPTH) {
      if (sign === COLON) isUpload = UPLOAD_FIELDS.includes(name);
      if (sign === COMMA || sign === CLOSE_RECORD) isUpload = false;
    }
    if (sign === OPEN_RECORD || sign === OPEN_LIST) depth += 1;
    if (sign === CLOSE_RECORD || sign === CLOSE_LIST) depth -= 1;
  }

  return (piece: Buffer): Buffer => {
    const kept: Buffer[] = [];
    let keptFrom = 0;
    for (let at = 0; at < piece.length; at++) {
      if (isText) {
        const end = findQuote(piece, at + overhang);
        isText = end >= piece.length;
        overhang = Math.max(0, end - piece.length);
        if (isUpload) {
          kept.push(piece.subarray(keptFrom, at));
          keptFrom = end;
        } else if (depth === REQUEST_DEPTH) {
          name += piece.toString("latin1", at, Math.min(end, at + MOST_NAME_LENGTH));
        }
        at = end;
      } else if (piece[at] === QUOTE) {
        isText = true;
        name = "";
      } else passSign(piece[at]);
    }
    const rest = Buffer.concat([...kept, piece.subarray(keptFrom)]);
    piece.fill(0);
    return rest;
  };
}

/** Where the text ends that goes on at `at`. */
function findQuote(piece: Buffer, at: number): number {
  let end = at;
  while (end < piece.length && piece[end] !== QUOTE) end += piece[end] === BACKSLASH ? 2 : 1;
  return end;
}

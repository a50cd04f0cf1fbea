import { isPlainObject } from "../../common/checks";

export type LspMessage = Record<string, unknown>;

/** The largest message that servers are sent. */
export const LSP_BODY_LIMIT = 1024 * 1024;
/** Servers answer with more: the completions of a style sheet alone take several MiB. */
const READ_LIMIT = 16 * 1024 * 1024;
const HEADER_LIMIT = 8192;
const HEADER_END = "\r\n\r\n";

export function encodeMessage(message: LspMessage): Buffer {
  const body = Buffer.from(JSON.stringify(message));
  if (body.length > LSP_BODY_LIMIT) throw new Error("Language server message is too large");
  return Buffer.concat([Buffer.from(`Content-Length: ${body.length}${HEADER_END}`), body]);
}

/** The length of the body that follows; nothing for a header that breaks the protocol. */
export function contentLength(header: string): number | undefined {
  let length: number | undefined;
  for (const line of header.split("\r\n")) {
    const digits = /^content-length:\s*(\d+)\s*$/i.exec(line)?.[1];
    if (digits !== undefined) {
      if (length !== undefined || !Number.isSafeInteger(Number(digits))) return undefined;
      length = Number(digits);
    } else if (!/^[a-z-]+:\s*\S[^\r\n]*$/i.test(line)) {
      return undefined;
    }
  }
  return length;
}

/** The body that is being read. */
interface Body {
  /** Empty for one that is too large: it is skipped. */
  pieces: Buffer[];
  isSkipped: boolean;
  missing: number;
}

/** Finds the messages in what a server writes. One that breaks the protocol is never read again. */
export function createFrameParser() {
  let header: Buffer = Buffer.alloc(0);
  let body: Body | undefined;
  let failed = false;

  /** Answers what is left of the bytes, or nothing when the header is still incomplete. */
  function readHeader(bytes: Buffer): Buffer | undefined {
    const read = header.length > 0 ? Buffer.concat([header, bytes]) : bytes;
    const end = read.indexOf(HEADER_END);
    if (end < 0) {
      if (read.length > HEADER_LIMIT) throw new Error("Endless header");
      header = read;
      return undefined;
    }
    const length = contentLength(read.toString("latin1", 0, end));
    if (length === undefined) throw new Error("Malformed header");
    header = Buffer.alloc(0);
    body = { pieces: [], isSkipped: length > READ_LIMIT, missing: length };
    return read.subarray(end + HEADER_END.length);
  }

  function readBody(bytes: Buffer, { pieces, isSkipped, missing }: Body): LspMessage | undefined {
    const piece = bytes.subarray(0, missing);
    if (!isSkipped) pieces.push(piece);
    if (piece.length < missing) {
      body = { pieces, isSkipped, missing: missing - piece.length };
      return undefined;
    }
    body = undefined;
    if (isSkipped) return undefined;
    const message: unknown = JSON.parse(Buffer.concat(pieces).toString());
    if (!isPlainObject(message)) throw new Error("Not a message");
    return message;
  }

  function read(chunk: Buffer): LspMessage[] {
    const messages: LspMessage[] = [];
    let rest: Buffer | undefined = chunk;
    while (rest && (rest.length > 0 || body?.missing === 0)) {
      if (!body) {
        rest = readHeader(rest);
        continue;
      }
      const { missing } = body;
      const message = readBody(rest, body);
      if (message) messages.push(message);
      rest = rest.subarray(missing);
    }
    return messages;
  }

  return {
    /** The messages that are complete now; nothing as soon as the protocol was broken. */
    push(chunk: Buffer): LspMessage[] | undefined {
      if (failed) return undefined;
      try {
        return read(chunk);
      } catch {
        failed = true;
        header = Buffer.alloc(0);
        body = undefined;
        return undefined;
      }
    },
  };
}

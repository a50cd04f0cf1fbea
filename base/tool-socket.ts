import { randomUUID } from "node:crypto";
import { chmod, rm, stat } from "node:fs/promises";
import { createServer, type Server, type Socket } from "node:net";
import { dirname } from "node:path";
import { appliesPosixModes, makePrivateFolder, PRIVATE_FILE_MODE } from "./atomic-file";
import { createSerialQueue } from "./serial-queue";
import { createPeerCheck, type PeerCheck } from "./socket-peer";

/** The shortest that a system allows, without the closing NUL. */
const MAX_PATH_BYTES = 103;
/** As many as the system lets wait for a connection. */
const MAX_IDLE = 512;
/** All lines that are not complete yet are together no longer than so many of the longest. */
const MAX_LONG_LINES = 32;
/** For whoever has the reply and neither reads it nor hangs up. */
const LINGER_MS = 10_000;
const LINE_FEED = 10;

export interface ToolSocketOptions {
  /** How errors call it: "Broker". */
  name: string;
  /** Its folder is made and belongs to the owner alone. */
  path: string;
  /** Windows has pipes instead. Each start adds an end of its own to this name. */
  pipeName: string;
  maxLineBytes: number;
  /** For a line that is too long; nobody is answered when left out. */
  tooLongReply?: string;
  /** Who sends nothing for so long before the line is complete is disconnected. */
  idleMs?: number;
  /** Whoever stops sending without a line feed has sent a line all the same. */
  takesOpenLine?: boolean;
  /**
   * Gets the line as it came. The signal fires when the other side hangs up. Nothing ends the
   * connection without a reply, and so does a failure.
   */
  answer(line: string, signal: AbortSignal): Promise<string | undefined>;
}

/**
 * A local socket on which programs of the same user, and of no other, ask one question each: one
 * line to Vantor, one line back.
 */
export function createToolSocket(options: ToolSocketOptions) {
  const { name, path, pipeName, maxLineBytes, tooLongReply, idleMs = 0 } = options;
  const inTurn = createSerialQueue();
  const connections = new Set<Socket>();
  /**
   * Callers whose line is not complete yet, with what they have sent of it, and callers that have
   * their reply; the oldest first.
   */
  const idle = new Map<Socket, number>();
  let server: Server | undefined;
  let address: string | null = null;

  async function open(): Promise<string> {
    if (address !== null) return address;
    const isOwnUser = await createPeerCheck().catch(() => {
      throw new Error(`${name} peer credentials are unavailable`);
    });
    const chosen = appliesPosixModes() ? path : `\\\\.\\pipe\\${pipeName}-${randomUUID()}`;
    if (appliesPosixModes()) {
      if (Buffer.byteLength(path) > MAX_PATH_BYTES) {
        throw new Error(`${name} socket path exceeds the platform limit`);
      }
      await makePrivateFolder(dirname(path));
      await rm(path, { force: true });
    }
    const started = createServer({ allowHalfOpen: true }, (peer) => admit(peer, isOwnUser));
    await listen(started, chosen);
    if (appliesPosixModes() && !(await isOwnerOnly(path))) {
      await close(started);
      throw new Error(`${name} socket mode is not owner-only`);
    }
    server = started;
    address = chosen;
    return chosen;
  }

  function admit(connection: Socket, isOwnUser: PeerCheck) {
    connection.on("error", () => undefined);
    if (!isOwnUser(connection)) {
      connection.destroy();
      return;
    }
    connections.add(connection);
    connection.on("close", () => {
      connections.delete(connection);
      idle.delete(connection);
    });
    waitFor(connection);
    connection.setTimeout(idleMs, () => connection.destroy());
    readLine(connection);
  }

  /** Tools send their line at once, and hang up when they have the reply: only a flood fills this. */
  function waitFor(connection: Socket, sentBytes = 0) {
    idle.set(connection, sentBytes);
    let waitingBytes = 0;
    for (const bytes of idle.values()) waitingBytes += bytes;
    if (idle.size <= MAX_IDLE && waitingBytes <= MAX_LONG_LINES * maxLineBytes) return;
    const [oldest] = idle.keys();
    if (!oldest) return;
    idle.delete(oldest);
    oldest.destroy();
  }

  function readLine(connection: Socket) {
    const pieces: Buffer[] = [];
    let length = 0;
    let isRead = false;

    function finish(answer: (line: string) => void) {
      isRead = true;
      idle.delete(connection);
      answer(Buffer.concat(pieces.splice(0)).toString("utf8"));
    }
    connection.on("data", (piece: Buffer) => {
      // What follows the line is read as well, or nobody would notice the end.
      if (isRead) return;
      const end = piece.indexOf(LINE_FEED);
      const part = end < 0 ? piece : piece.subarray(0, end);
      length += part.length;
      if (length > maxLineBytes) {
        pieces.length = 0;
        finish(() => reply(connection, tooLongReply));
        return;
      }
      pieces.push(part);
      if (end >= 0) finish((line) => void serve(connection, line));
      else waitFor(connection, length);
    });
    connection.on("end", () => {
      if (!isRead && length > 0 && options.takesOpenLine) {
        finish((line) => void serve(connection, line));
      } else {
        connection.destroy();
      }
    });
  }

  async function serve(connection: Socket, line: string) {
    connection.setTimeout(0);
    const gone = new AbortController();
    connection.on("close", () => gone.abort());
    reply(connection, await options.answer(line, gone.signal).catch(() => undefined));
  }

  function reply(connection: Socket, text: string | undefined) {
    if (text === undefined || connection.destroyed) {
      connection.destroy();
      return;
    }
    waitFor(connection);
    connection.setTimeout(LINGER_MS, () => connection.destroy());
    connection.end(`${text}\n`);
  }

  async function shut() {
    const stopping = server;
    server = undefined;
    if (!stopping) return;
    const closed = close(stopping);
    for (const connection of connections) connection.destroy();
    await closed;
    if (appliesPosixModes()) await rm(path, { force: true });
  }

  return {
    /** Settles with its address when it listens; a socket that does already keeps its own. */
    start: () => inTurn(open),
    /** Null while nobody listens. */
    address: () => address,
    /** Hangs up on everybody. */
    stop(): Promise<void> {
      return inTurn(() => {
        address = null;
        return shut();
      });
    },
  };
}

function listen(server: Server, address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(address, () => {
      server.off("error", reject);
      // A connection that can't be taken is one caller's misfortune.
      server.on("error", () => undefined);
      resolve();
    });
  });
}

function close(server: Server): Promise<void> {
  return new Promise((resolve) => server.close(() => resolve()));
}

async function isOwnerOnly(path: string): Promise<boolean> {
  await chmod(path, PRIVATE_FILE_MODE);
  return ((await stat(path)).mode & 0o777) === PRIVATE_FILE_MODE;
}

/**
 * Settles with `late` when the work takes longer. Its signal fires then, when the caller's does, and
 * when the work is done.
 */
export async function withDeadline<T>(
  { timeoutMs, late, signal }: { timeoutMs: number; late: T; signal: AbortSignal },
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const over = new AbortController();
  const limit = new Promise<T>((resolve) => {
    over.signal.addEventListener("abort", () => resolve(late));
  });
  const timer = setTimeout(() => over.abort(), timeoutMs).unref();
  try {
    return await Promise.race([work(AbortSignal.any([signal, over.signal])), limit]);
  } finally {
    clearTimeout(timer);
    over.abort();
  }
}

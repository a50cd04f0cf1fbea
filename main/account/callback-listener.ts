/*
 * Opens a TCP server on the loopback address, speaks just enough HTTP to read one request, and
 * turns it into a code, a cancellation or a failure. The first connection that sends data is taken
 * for good, read until its head is complete or too long, and answered with a small page; later
 * ones that speak are dropped. The result then settles `callback`, and the caller must call
 * `close` to stop the server, whatever the result.
 */
import { timingSafeEqual } from "node:crypto";
import { type AddressInfo, createServer, type Socket } from "node:net";

const LOOPBACK_HOST = "127.0.0.1";
const MAX_HEAD_BYTES = 8192;
/** For the browser to take its page. */
const GOODBYE_MS = 1000;

export type Callback = { kind: "code"; code: string } | { kind: "canceled" | "failed" };

interface CallbackListener {
  /** Where the browser is sent back to. */
  redirectUri: string;
  /**
   * Never rejects, and stays pending while nobody sends anything, so the caller needs a limit of
   * its own.
   */
  callback: Promise<Callback>;
  /** Ends the connections too that have not said all. */
  close(): void;
}

/**
 * Waits on this machine for the browser that comes back from a sign-in. Any program here can connect:
 * the first that says something counts, and only the service's redirect knows the state.
 */
export async function listenForCallback(state: string): Promise<CallbackListener> {
  // Connections whose page has not been sent: `close` destroys these and lets an answered one
  // finish.
  const unanswered = new Set<Socket>();
  let settle: (callback: Callback) => void = () => undefined;
  const callback = new Promise<Callback>((resolve) => {
    settle = resolve;
  });
  let isTaken = false;

  const server = createServer((socket) => {
    unanswered.add(socket);
    // Without a listener, an error on a socket would be thrown and could end the process.
    socket.on("error", () => undefined);
    socket.on("close", () => unanswered.delete(socket));
    socket.once("data", async (first) => {
      if (isTaken) return socket.destroy();
      // Set before the await, so that a second connection finds it taken while the first is still
      // being read.
      isTaken = true;
      const answered = await readCallback(socket, first, state);
      unanswered.delete(socket);
      settle(answered);
    });
  });
  await new Promise<void>((listening, fail) => {
    // Port 0 lets the system choose a free one.
    server.once("error", fail).listen(0, LOOPBACK_HOST, listening);
  });
  const { port } = server.address() as AddressInfo;

  return {
    redirectUri: `http://${LOOPBACK_HOST}:${port}/callback`,
    callback,
    close() {
      server.close();
      for (const socket of unanswered) socket.destroy();
    },
  };
}

/** Reads the request's head, and answers with a page that tells the user how it went. */
function readCallback(socket: Socket, first: Buffer, state: string): Promise<Callback> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = [];
    let length = 0;
    let isOver = false;

    function finish(callback: Callback) {
      // The socket's `close` event follows an answer too and must not count again.
      if (isOver) return;
      isOver = true;
      socket.end(pageFor(callback));
      setTimeout(() => socket.destroy(), GOODBYE_MS).unref();
      resolve(callback);
    }
    function read(chunk: Buffer) {
      length += chunk.length;
      if (length > MAX_HEAD_BYTES) return finish({ kind: "failed" });
      chunks.push(chunk);
      // Decoded anew from the start, since a chunk may end inside the blank line or a character.
      const text = Buffer.concat(chunks).toString();
      if (text.includes("\r\n\r\n")) finish(parseCallback(text, state));
    }
    socket.on("data", read);
    socket.on("close", () => finish({ kind: "failed" }));
    // The caller's `once` handler has already consumed this chunk, so no event will bring it
    // again.
    read(first);
  });
}

function parseCallback(head: string, expectedState: string): Callback {
  const [line = ""] = head.split("\r\n", 1);
  const target = /^GET\s+(\S+)\s+HTTP\/1\.[01]$/.exec(line)?.[1] ?? "";
  const [path, ...query] = target.split("?");
  if (path !== "/callback") return { kind: "failed" };
  const parameters = new URLSearchParams(query.join("?"));
  const error = parameters.get("error");
  if (error) {
    const isCanceled = error === "access_denied" || error === "login_canceled";
    return { kind: isCanceled ? "canceled" : "failed" };
  }
  const code = parameters.get("code");
  return code && isSameText(parameters.get("state") ?? "", expectedState)
    ? { kind: "code", code }
    : { kind: "failed" };
}

/** Takes equally long wherever they differ. */
function isSameText(left: string, right: string): boolean {
  const [one, other] = [Buffer.from(left), Buffer.from(right)];
  // `timingSafeEqual` throws on unequal lengths, so these are compared first; an empty state never
  // matches.
  return one.length > 0 && one.length === other.length && timingSafeEqual(one, other);
}

function pageFor({ kind }: Callback): string {
  const isDone = kind === "code";
  const text = isDone
    ? "You can close this window and return to Vantor."
    : "Return to Vantor and try again.";
  const body = `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Vantor</title></head><body><p>${text}</p></body></html>`;
  return [
    `HTTP/1.1 ${isDone ? "200 OK" : "400 Bad Request"}`,
    "Content-Type: text/html; charset=utf-8",
    `Content-Length: ${Buffer.byteLength(body)}`,
    "Connection: close",
    "",
    body,
  ].join("\r\n");
}

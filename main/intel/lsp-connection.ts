import { endProcessGroup, spawnInGroup } from "../../base/process-group";
import { createFrameParser, encodeMessage, type LspMessage } from "./lsp-framing";

const PENDING_CAP = 16;
/** All documents of a server fit. One that stopped reading must not fill the memory. */
const UNREAD_LIMIT = 64 * 1024 * 1024;
const METHOD_NOT_FOUND = -32601;
const UNAVAILABLE = "Language server is unavailable";

export interface ServerCommand {
  file: string;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
}

interface LspConnectionEvents {
  /** The next message is read when this has settled, so a flood goes no faster than it is taken. */
  onNotification(method: string, params: unknown): void | Promise<void>;
  /** It broke the protocol, or can't be written to. Told once; whoever hears it stops the server. */
  onBroken(message: string): void;
  /** The program has ended, whoever wanted it. */
  onExit(): void;
}

interface LspRequestOptions {
  timeoutMs?: number;
  /** Ends the waiting, and tells the server to drop the work. */
  signal?: AbortSignal;
}

type LspAnswer = { result: unknown } | { error: unknown };

export interface LspConnection {
  /** Nothing when the server is too busy, too slow or gone. */
  request(
    method: string,
    params: unknown,
    options?: LspRequestOptions,
  ): Promise<LspAnswer | undefined>;
  /** False for what is too large to be sent. */
  notify(method: string, params?: unknown): boolean;
  /** Leaves every request that still waits without an answer. */
  dropRequests(): void;
  /** Ends the program and all that it started. */
  stop(): void;
  readonly ended: Promise<void>;
}

/** A language server and the protocol that it speaks. Fails when it can't be started. */
export function connectLanguageServer(
  { file, args, cwd, env }: ServerCommand,
  { onNotification, onBroken, onExit }: LspConnectionEvents,
): LspConnection {
  const child = spawnInGroup(file, args, { cwd, env, stdio: ["pipe", "pipe", "ignore"] });
  const { stdin, stdout } = child;
  // A program that could not be started is reported later as well.
  const ended = new Promise<void>((resolve) => {
    child.on("error", () => resolve());
    child.on("exit", () => resolve());
  });
  // A write to a server that has just died fails here. Unheard, it would end this process.
  stdin?.on("error", () => undefined);
  if (child.pid === undefined || !stdin || !stdout) {
    throw new Error(UNAVAILABLE);
  }

  const parser = createFrameParser();
  const waiting = new Map<number, (answer?: LspAnswer) => void>();
  let nextId = 1;
  let isBroken = false;

  function fail(message: string) {
    if (isBroken) return;
    isBroken = true;
    onBroken(message);
  }

  function write(message: LspMessage): boolean {
    let frame: Buffer;
    try {
      frame = encodeMessage({ jsonrpc: "2.0", ...message });
    } catch {
      return false;
    }
    if (!stdin?.writable) return true;
    stdin.write(frame);
    if (stdin.writableLength > UNREAD_LIMIT) fail(UNAVAILABLE);
    return true;
  }

  async function take(message: LspMessage) {
    const { id, method, params } = message;
    if (typeof method === "string") {
      const error = { code: METHOD_NOT_FOUND, message: "Method not found" };
      if (id === undefined) await onNotification(method, params);
      // The id is the server's own, and may be of any size.
      else if (!write({ id, error })) fail(UNAVAILABLE);
    } else if (typeof id === "number") {
      // A late answer finds nobody waiting.
      const { result, error = null } = message;
      if (error !== null) waiting.get(id)?.({ error });
      else if (result !== undefined) waiting.get(id)?.({ result });
    }
  }

  async function read(output: AsyncIterable<Buffer>) {
    for await (const chunk of output) {
      const messages = parser.push(chunk);
      if (!messages) return fail("Language server sent an invalid message");
      for (const message of messages) if (!isBroken) await take(message);
    }
  }

  // Cut off in the middle by its end: that is told by the end itself.
  read(stdout).catch(() => undefined);
  void ended.then(() => {
    // Nobody can reach what it leaves behind.
    endProcessGroup(child);
    dropRequests();
    onExit();
  });

  function dropRequests() {
    for (const settle of waiting.values()) settle();
  }

  return {
    ended,
    dropRequests,
    stop() {
      if (child.exitCode === null && child.signalCode === null) endProcessGroup(child);
    },
    notify: (method, params) => write({ method, ...(params !== undefined && { params }) }),
    request(method, params, { timeoutMs, signal } = {}) {
      if (waiting.size >= PENDING_CAP || signal?.aborted) return Promise.resolve(undefined);
      const id = nextId;
      nextId += 1;
      return new Promise((resolve) => {
        const giveUp = () => {
          settle();
          write({ method: "$/cancelRequest", params: { id } });
        };
        const timer = timeoutMs === undefined ? undefined : setTimeout(giveUp, timeoutMs);
        function settle(answer?: LspAnswer) {
          waiting.delete(id);
          clearTimeout(timer);
          signal?.removeEventListener("abort", giveUp);
          resolve(answer);
        }
        signal?.addEventListener("abort", giveUp);
        waiting.set(id, settle);
        if (write({ id, method, params })) return;
        settle();
        fail(UNAVAILABLE);
      });
    },
  };
}

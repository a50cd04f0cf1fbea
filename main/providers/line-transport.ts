import type { ChildProcess } from "node:child_process";
import { createLineSplitter } from "../../base/line-splitter";
import { endProcessGroup, processEnd } from "../../base/process-group";

const MAX_LINE_LENGTH = 64 * 1024 * 1024;
const MAX_UNREAD_SIZE = 2 * MAX_LINE_LENGTH;

/** What a line takes of the memory beside its text, in characters. */
const LINE_OVERHEAD = 32;
const sizeOf = (line: string) => line.length + LINE_OVERHEAD;

export type NextLine = { line: string } | "timeout" | "closed";

/** An agent's standard streams as a conversation in lines. */
export interface LineTransport {
  write(line: string): void;
  /** Lines that came before the end are still handed out after it. */
  next(timeoutMs: number): Promise<NextLine>;
  /** Ends the agent and all that it started. */
  stop(): void;
}

/** For a child whose three standard streams are pipes. */
export function transportForChild(child: ChildProcess): LineTransport {
  const unread: string[] = [];
  /** The first of the unread lines, in reverse: a long list gives its last one away at once. */
  let oldest: string[] = [];
  let unreadSize = 0;
  /** An agent that says more than anyone reads is ended. What it still says would follow a gap. */
  let isFlooding = false;
  const readers: ((next: NextLine) => void)[] = [];
  let closed = false;

  function deliver(line: string) {
    if (isFlooding) return;
    const reader = readers.shift();
    if (reader) {
      reader({ line });
      return;
    }
    unread.push(line);
    unreadSize += sizeOf(line);
    isFlooding = unreadSize > MAX_UNREAD_SIZE;
    if (isFlooding) stop();
  }
  function close() {
    closed = true;
    for (const reader of readers.splice(0)) reader("closed");
  }
  function stop() {
    if (!closed) endProcessGroup(child);
  }

  const lines = createLineSplitter({
    maxLength: MAX_LINE_LENGTH,
    onLine: deliver,
    // Whoever waits for the lost line would wait for ever.
    onTooLong: stop,
  });
  // A lone carriage return ends a line too. One at the end of a piece may belong to a line feed.
  let heldBack = "";
  child.stdout?.setEncoding("utf8").on("data", (piece: string) => {
    const text = heldBack + piece;
    heldBack = text.endsWith("\r") ? "\r" : "";
    lines.write(text.slice(0, text.length - heldBack.length).replace(/\r(?!\n)/g, "\n"));
  });
  // Unread, a full pipe would hold the agent up.
  child.stderr?.resume();
  // A write to an agent that has just died fails here. Unheard, it would end this process.
  child.stdin?.on("error", () => undefined);
  // Nobody can reach what it leaves behind.
  child.on("exit", () => endProcessGroup(child));
  processEnd(child).then(() => {
    if (heldBack) lines.write("\n");
    lines.end();
    close();
  }, close);

  return {
    write(line) {
      if (child.stdin?.writable) child.stdin.write(`${line}\n`);
    },
    next(timeoutMs) {
      if (oldest.length === 0) oldest = unread.splice(0).reverse();
      const line = oldest.pop();
      if (line !== undefined) {
        unreadSize -= sizeOf(line);
        return Promise.resolve({ line });
      }
      if (closed) return Promise.resolve("closed");
      return new Promise((resolve) => {
        const timer = setTimeout(() => {
          readers.splice(readers.indexOf(reader), 1);
          resolve("timeout");
        }, timeoutMs);
        const reader = (next: NextLine) => {
          clearTimeout(timer);
          resolve(next);
        };
        readers.push(reader);
      });
    },
    stop,
  };
}

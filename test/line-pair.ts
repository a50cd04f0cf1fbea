import type { LineProcess, LineProcessEnd } from "../base/line-process";

export interface LinePeer {
  /** The next line that the code under test sends. */
  next(): Promise<string>;
  send(line: string): void;
  /** The program ends by itself. */
  end(end?: Partial<LineProcessEnd>): void;
  readonly stopped: boolean;
}

export interface LinePair {
  /** Stands in for `startLineProcess` with its program and arguments given. */
  start(options: { onLine(line: string): void }): LineProcess;
  peer: LinePeer;
}

/** Both ends of a program that speaks lines, in memory: the test plays the program. */
export function createLinePair(): LinePair {
  const unread: string[] = [];
  const readers: ((line: string) => void)[] = [];
  let hear: (line: string) => void = () => undefined;
  let isOver = false;
  let stopped = false;
  let settle: (end: LineProcessEnd) => void = () => undefined;
  const ended = new Promise<LineProcessEnd>((resolve) => {
    settle = resolve;
  });

  function end({ code = 0, signal = null, errorText = "" }: Partial<LineProcessEnd> = {}) {
    isOver = true;
    // Lines sent before the end arrive before it.
    queueMicrotask(() => settle({ code, signal, errorText }));
  }

  return {
    start({ onLine }) {
      hear = onLine;
      return {
        pid: 1,
        ended,
        send(line) {
          if (isOver) return false;
          const reader = readers.shift();
          if (reader) reader(line);
          else unread.push(line);
          return true;
        },
        stop() {
          if (isOver) return;
          stopped = true;
          end({ code: null, signal: "SIGTERM" });
        },
      };
    },
    peer: {
      next: () =>
        new Promise((resolve) => {
          const line = unread.shift();
          if (line === undefined) readers.push(resolve);
          else resolve(line);
        }),
      // Never within the call that sent it, as with a real program.
      send: (line) => queueMicrotask(() => hear(line)),
      end,
      get stopped() {
        return stopped;
      },
    },
  };
}

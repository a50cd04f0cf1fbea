import { createLineSplitter } from "./line-splitter";
import { endProcessGroup, type ProcessEnd, processEnd, spawnInGroup } from "./process-group";

const DEFAULT_MAX_LINE_LENGTH = 16 * 1024 * 1024;
const ERROR_TEXT_LENGTH = 4096;

export interface LineProcessOptions {
  cwd?: string;
  /** The whole environment; this process's own when left out. */
  env?: NodeJS.ProcessEnv;
  onLine(line: string): void;
  /** In UTF-16 units. A longer line is dropped whole. */
  maxLineLength?: number;
  onTooLongLine?(): void;
  /** Told how much has come, in UTF-16 units, before the lines in it: a line may never end. */
  onOutput?(length: number): void;
  /** Nobody reads the program's standard error, and none of it is kept. */
  ignoresErrors?: boolean;
  /** What asks it to end; SIGTERM when left out. */
  endSignal?: NodeJS.Signals;
}

export interface LineProcessEnd extends ProcessEnd {
  /** The last that it wrote to standard error, or why it could not be started. */
  errorText: string;
}

export interface LineProcess {
  /** Missing when the program could not be started. */
  readonly pid: number | undefined;
  /** Writes one line. False when the program no longer listens, and the line is dropped. */
  send(line: string): boolean;
  /** Ends the program and all that it started. */
  stop(): void;
  /** Settles after the last line was handed over, and never fails. */
  readonly ended: Promise<LineProcessEnd>;
}

/** A long-lived program that is spoken to in lines over its standard streams. */
export function startLineProcess(
  file: string,
  args: readonly string[],
  options: LineProcessOptions,
): LineProcess {
  const { cwd, env, onLine, maxLineLength = DEFAULT_MAX_LINE_LENGTH, onTooLongLine } = options;
  const errors = options.ignoresErrors ? "ignore" : "pipe";
  const child = spawnInGroup(file, args, { cwd, env, stdio: ["pipe", "pipe", errors] });
  const lines = createLineSplitter({
    maxLength: maxLineLength,
    onLine,
    ...(onTooLongLine && { onTooLong: onTooLongLine }),
  });
  let errorText = "";

  child.stdout?.setEncoding("utf8").on("data", (text: string) => {
    options.onOutput?.(text.length);
    lines.write(text);
  });
  // Unread, a full pipe would hold the program up.
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    errorText = (errorText + text).slice(-ERROR_TEXT_LENGTH);
  });
  // A write to a program that has just died fails here. Unheard, it would end this process.
  child.stdin?.on("error", () => undefined);
  // Nobody can reach what it leaves behind.
  child.on("exit", () => endProcessGroup(child));

  async function end(): Promise<LineProcessEnd> {
    try {
      const { code, signal } = await processEnd(child);
      lines.end();
      return { code, signal, errorText };
    } catch (failure) {
      return { code: null, signal: null, errorText: (failure as Error).message };
    }
  }

  return {
    pid: child.pid,
    send(line) {
      if (!child.stdin?.writable) return false;
      child.stdin.write(`${line}\n`);
      return true;
    },
    stop() {
      const isRunning = child.exitCode === null && child.signalCode === null;
      if (isRunning) endProcessGroup(child, options.endSignal);
    },
    ended: end(),
  };
}

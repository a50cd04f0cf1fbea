import { endProcessGroup, processEnd, spawnInGroup } from "./process-group";

export interface CommandOptions {
  cwd?: string;
  /** The whole environment; this process's own when left out. */
  env?: NodeJS.ProcessEnv;
  input?: string | Uint8Array;
  /** Takes what it prints as errors for output too, in the order in which it comes. */
  withErrors?: boolean;
  /** Reaching it ends the command. */
  maxBytes: number;
  timeoutMs?: number;
  signal?: AbortSignal;
  /** Ends the command as soon as its output so far answers the question. */
  stopWhen?(output: Buffer): boolean;
}

export interface CommandResult {
  /** Null when a signal ended the command. */
  code: number | null;
  /** At most `maxBytes`. */
  stdout: Buffer;
  /** Why the command was ended before it was done. */
  stopped?: "enough-output" | "timeout" | "aborted";
}

/**
 * Runs a command to its end, without a shell. A command that is stopped takes all that it started
 * with it. Fails only when the program can't be started.
 */
export async function runCommand(
  file: string,
  args: readonly string[],
  options: CommandOptions,
): Promise<CommandResult> {
  const { cwd, env, input, withErrors, maxBytes, timeoutMs, signal, stopWhen } = options;
  if (signal?.aborted) return { code: null, stdout: Buffer.alloc(0), stopped: "aborted" };

  const stdin = input === undefined ? "ignore" : "pipe";
  const stdio = [stdin, "pipe", withErrors ? "pipe" : "ignore"] as const;
  const child = spawnInGroup(file, args, { cwd, env, stdio: [...stdio] });
  const pieces: Buffer[] = [];
  let length = 0;
  let stopped: CommandResult["stopped"];

  function stop(reason: CommandResult["stopped"]) {
    if (stopped) return;
    stopped = reason;
    endProcessGroup(child);
  }

  for (const output of [child.stdout, child.stderr]) {
    output?.on("data", (piece: Buffer) => {
      if (stopped) return;
      pieces.push(piece.subarray(0, maxBytes - length));
      length += piece.length;
      if (length >= maxBytes || stopWhen?.(Buffer.concat(pieces))) stop("enough-output");
    });
  }
  // A command may end without reading its input. Unheard, the error would end this process.
  child.stdin?.on("error", () => undefined);
  child.stdin?.end(input);

  const timer = timeoutMs === undefined ? undefined : setTimeout(stop, timeoutMs, "timeout");
  const abort = () => stop("aborted");
  signal?.addEventListener("abort", abort);
  child.on("exit", () => clearTimeout(timer));
  try {
    const { code } = await processEnd(child);
    return { code, stdout: Buffer.concat(pieces), ...(stopped && { stopped }) };
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}

import { runSsh, type SshTarget } from "./ssh-runner";

export const SSH_COMMAND_TIMEOUT_MS = 60_000;
export const SSH_OUTPUT_LIMIT_BYTES = 65_536;
export const SSH_COMMAND_MAX_CHARS = 2000;
const HANDSHAKE_LIMIT_MS = 30_000;

interface SshCommandRequest extends SshTarget {
  /** One line. */
  command: string;
  timeoutMs: number;
  maxOutputBytes: number;
  signal: AbortSignal;
}

export type SshCommandOutcome =
  /** Nothing was sent. */
  | { kind: "refused"; reason: "host_key" | "connect" }
  /** It may have run to its end, or may still run. */
  | { kind: "uncertain"; reason: UncertainReason; stdout: string; stderr: string }
  | { kind: "completed"; exitCode: number; stdout: string; stderr: string };

type UncertainReason = "output_limit" | "timeout" | "cancelled" | "closed";

/** The command is the shell's input, so that no login shell of another kind reads it first. */
export async function executeSshCommand(request: SshCommandRequest): Promise<SshCommandOutcome> {
  const { command, timeoutMs, maxOutputBytes, signal, ...target } = request;
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), timeoutMs).unref();
  const result = await runSsh({
    ...target,
    command: "sh -s",
    stdin: `${command}\n`,
    timeoutMs: Math.min(timeoutMs, HANDSHAKE_LIMIT_MS),
    maxStdoutBytes: maxOutputBytes,
    signal: AbortSignal.any([signal, limit.signal]),
  });
  clearTimeout(timer);
  if (result.hostKeyMismatch) return { kind: "refused", reason: "host_key" };
  if (!result.started) return { kind: "refused", reason: "connect" };
  const output = { stdout: result.stdout.toString(), stderr: result.stderr.toString() };
  const uncertain = (reason: UncertainReason) =>
    ({ kind: "uncertain", reason, ...output }) as const;
  if (result.overflowed) return uncertain("output_limit");
  if (result.exitCode !== null) return { kind: "completed", exitCode: result.exitCode, ...output };
  if (limit.signal.aborted) return uncertain("timeout");
  return uncertain(signal.aborted ? "cancelled" : "closed");
}

/** Why this command is never sent; nothing for one that may be. */
export function sshCommandProblem(command: string): string | undefined {
  if (command.trim() === "") return "The command is empty.";
  if ([...command].length > SSH_COMMAND_MAX_CHARS) {
    return `The command is longer than ${SSH_COMMAND_MAX_CHARS} characters.`;
  }
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
  if (/[\0-\x1f\x7f]/.test(command)) {
    return "The command must be a single line of printable text.";
  }
  if (/\p{Default_Ignorable_Code_Point}/u.test(command)) {
    return "The command contains hidden or direction-changing characters.";
  }
  return undefined;
}

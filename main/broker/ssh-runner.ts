import { timingSafeEqual } from "node:crypto";
import type { Client, ClientChannel } from "ssh2";
import { parseHostKey } from "../../common/host-key-line";
import { HOST_KEY_ALGORITHMS } from "../security/host-key-scan";

export interface SshTarget {
  host: string;
  port: number;
  username: string;
  privateKey: Buffer;
  /** The only server key that is accepted. */
  pinnedHostKey: string;
}

interface SshRun extends SshTarget {
  command: string;
  stdin: string | Buffer;
  /** To reach the server and log in; the command itself may take longer. */
  timeoutMs: number;
  maxStdoutBytes: number;
  signal: AbortSignal;
}

export interface SshRunResult {
  /** The command was sent. */
  started: boolean;
  /** Null when none arrived. */
  exitCode: number | null;
  stdout: Buffer;
  stderr: Buffer;
  /** It printed more than is kept, and was left. */
  overflowed: boolean;
  hostKeyMismatch: boolean;
}

const MAX_DIAGNOSTIC_BYTES = 65_536;

/** Runs one command over a connection of its own. Never fails: the result says how far it came. */
export async function runSsh(run: SshRun): Promise<SshRunResult> {
  const { signal } = run;
  const stdout = createCappedOutput(run.maxStdoutBytes);
  const stderr = createCappedOutput(MAX_DIAGNOSTIC_BYTES);
  const state = { started: false, overflowed: false, hostKeyMismatch: false };
  const { default: ssh2 } = await import("ssh2");
  const client = new ssh2.Client();

  // The signal may live for hours after this run, and would keep its output for as long.
  const done = new AbortController();
  const exitCode = await new Promise<number | null>((settle) => {
    if (signal.aborted) return settle(null);
    const giveUp = () => settle(null);
    signal.addEventListener("abort", giveUp, { signal: done.signal });
    // It stays: an error that nobody hears would end Vantor.
    client.on("error", giveUp).on("close", giveUp);
    client.on("ready", () => {
      client.exec(run.command, (error, channel) => {
        if (error) return giveUp();
        state.started = true;
        collect(channel);
      });
    });

    function collect(channel: ClientChannel) {
      const keep = (output: CappedOutput) => (piece: Buffer) => {
        if (output.add(piece)) return;
        state.overflowed = true;
        settle(null);
      };
      let code: number | null = null;
      channel.on("data", keep(stdout)).on("error", giveUp);
      channel.stderr.on("data", keep(stderr)).on("error", giveUp);
      channel.on("exit", (status: number | null) => {
        code = status;
      });
      channel.on("close", () => settle(code));
      channel.end(run.stdin);
    }

    connect(client, run, () => {
      state.hostKeyMismatch = true;
    });
  });
  done.abort();
  client.destroy();
  return { ...state, exitCode, stdout: stdout.bytes(), stderr: stderr.bytes() };
}

function connect(client: Client, run: SshRun, onMismatch: () => void) {
  const pin = parseHostKey(run.pinnedHostKey);
  const algorithms = pin.ok ? HOST_KEY_ALGORITHMS[pin.type] : undefined;
  try {
    client.connect({
      host: run.host,
      port: run.port,
      username: run.username,
      privateKey: run.privateKey,
      readyTimeout: run.timeoutMs,
      tryKeyboard: false,
      ...(algorithms && { algorithms: { serverHostKey: algorithms } }),
      hostVerifier(presented: Buffer) {
        const isPinned = pinnedHostKeyMatches(run.pinnedHostKey, presented);
        if (!isPinned) onMismatch();
        return isPinned;
      },
    });
  } catch {
    // A key that can't be read, for one.
    client.emit("close");
  }
}

function pinnedHostKeyMatches(pinned: string, presented: Uint8Array): boolean {
  const pin = parseHostKey(pinned);
  return pin.ok && pin.blob.length === presented.length && timingSafeEqual(pin.blob, presented);
}

type CappedOutput = ReturnType<typeof createCappedOutput>;

function createCappedOutput(maxBytes: number) {
  const pieces: Buffer[] = [];
  let room = maxBytes;
  return {
    /** False when not all of it fits. */
    add(piece: Buffer): boolean {
      pieces.push(piece.subarray(0, room));
      const fits = piece.length <= room;
      room = Math.max(0, room - piece.length);
      return fits;
    },
    bytes: () => Buffer.concat(pieces),
  };
}

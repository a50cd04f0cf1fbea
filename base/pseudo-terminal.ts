import { EventEmitter } from "node:events";
import {
  accessSync,
  chmodSync,
  closeSync,
  constants,
  openSync,
  readSync,
  statSync,
  writeSync,
} from "node:fs";
import { createRequire } from "node:module";
import { isAbsolute } from "node:path";
import type { ReadStream } from "node:tty";
import type { IPty } from "@lydell/node-pty";
import { lazy } from "../common/lazy";
import { resolveExecutableName } from "./executables";
import { endProcessGroup, guardGroup } from "./process-group";

export interface PtyLaunch {
  file: string;
  args: string[];
  cwd: string;
  /** The whole environment of the program. */
  env: Record<string, string>;
  cols: number;
  rows: number;
}

export interface PtyHandle {
  readonly pid: number;
  write(data: string): void;
  resize(cols: number, rows: number): void;
  /** Nothing more is told until `resume`; the program waits when it has more to say. */
  pause(): void;
  resume(): void;
  /** Ends the program as a closed terminal window does, and by force if it stays. */
  close(): void;
  onData(listener: (text: string) => void): void;
  /** Called once, after the last of the output; also after `close`. */
  onExit(listener: (end: PtyEnd) => void): void;
}

interface PtyEnd {
  exitCode: number;
}

export interface PtyAdapter {
  /** Throws when the program can't be started. */
  open(launch: PtyLaunch): PtyHandle;
}

type NodePty = typeof import("@lydell/node-pty");

/** A busy program's output is read in pieces of 4 KB. Nobody sees that it comes this much later. */
const GATHER_MS = 1;
/** In characters. As JSON it stays below 64 KB, whatever it holds. */
const LONGEST_PIECE = 10_000;
const PIECES = new RegExp(`[^]{1,${LONGEST_PIECE}}`, "gu");
/** More than the system keeps of a terminal's output. */
const MAX_REST_BYTES = 256 * 1024;
/** A program that reads nothing for now is offered the rest of its input this often. */
const OFFER_AGAIN_MS = 5;
/** Far more than anybody pastes. A program may ask its terminal without end and read no answer. */
const MAX_UNREAD_BYTES = 64 * 1024 * 1024;
/** A shell that is hurried leaves its background programs behind. */
const GOODBYE_MS = 300;
/** The numbers of `fcntl` are equal on Linux and macOS. */
const F_SETFD = 2;
const FD_CLOEXEC = 1;

/** Starts programs, shells above all, in terminals of their own. */
export function createPtyAdapter(): PtyAdapter {
  const requireNative = lazy(loadNative);

  return {
    open({ file, args, ...options }) {
      requireStartable(file, options);
      const { spawn, keepFromChildren } = requireNative();
      const terminal = spawn(file, args, { ...options, name: "xterm-256color" });
      if (process.platform !== "win32") {
        keepFromChildren((terminal as UnixPty).fd);
        readToTheEnd(terminal as UnixPty);
        guardGroup(terminal.pid, terminal.onExit);
      }
      const output = createOutput(terminal);
      return {
        pid: terminal.pid,
        write:
          process.platform === "win32"
            ? (data) => terminal.write(data)
            : createInput(terminal as UnixPty),
        resize(cols, rows) {
          // Nor may its descriptor be its own any more.
          if (!output.hasEnded()) terminal.resize(cols, rows);
        },
        pause: output.pause,
        resume: output.resume,
        close() {
          // Its number may be somebody else's by now.
          if (output.hasEnded()) return;
          output.resume();
          terminal.kill();
          const end = () => endProcessGroup(terminal);
          if (process.platform === "win32") end();
          else setTimeout(end, GOODBYE_MS).unref();
        },
        onData: (listener) => void output.events.on("data", listener),
        onExit: (listener) => void output.events.on("exit", listener),
      };
    },
  };
}

/** Compiled code, which takes a moment to load. */
function loadNative() {
  const { platform } = process;
  const load = createRequire(import.meta.url);
  const { spawn } = load("@lydell/node-pty") as NodePty;
  if (platform === "win32") return { spawn, keepFromChildren: () => undefined };
  try {
    // macOS starts programs through it, and unpacking may have taken the right to run it.
    chmodSync(load.resolve(`@lydell/node-pty-${platform}-${process.arch}/spawn-helper`), 0o755);
  } catch {
    // Other systems do without.
  }
  const fcntl = (load("koffi") as typeof import("koffi"))
    .load(null)
    .func("int fcntl(int, int, ...)");
  return {
    spawn,
    /**
     * The package leaves a terminal open to whatever starts after it: agents could read along and
     * type, and the terminal would outlive Vantor.
     */
    keepFromChildren: (fd: number) => void fcntl(fd, F_SETFD, "int", FD_CLOEXEC),
  };
}

/** Joins what was read in a short while, keeps it while nobody wants it, and tells the end last. */
function createOutput(terminal: IPty) {
  const events = new EventEmitter<{ data: [string]; exit: [PtyEnd] }>();
  const pieces: string[] = [];
  let end: PtyEnd | undefined;
  let isPaused = false;
  let isDue = false;

  function tellSoon() {
    if (isDue || isPaused) return;
    isDue = true;
    setTimeout(tell, GATHER_MS);
  }

  function tell() {
    isDue = false;
    while (!isPaused && pieces.length > 0) events.emit("data", pieces.shift() ?? "");
    if (isPaused || !end) return;
    events.emit("exit", end);
    events.removeAllListeners();
  }

  terminal.onData((text) => {
    const last = pieces.at(-1);
    if (last !== undefined && last.length + text.length <= LONGEST_PIECE) {
      pieces[pieces.length - 1] = last + text;
    } else pieces.push(...(text.match(PIECES) ?? []));
    tellSoon();
  });
  terminal.onExit(({ exitCode }) => {
    end = { exitCode };
    tellSoon();
  });

  return {
    events,
    hasEnded: () => end !== undefined,
    pause() {
      isPaused = true;
      if (!end) terminal.pause();
    },
    resume() {
      isPaused = false;
      if (!end) terminal.resume();
      tellSoon();
    },
  };
}

/** What the package has beyond its own types, except on Windows. */
interface UnixPty extends IPty {
  readonly fd: number;
  readonly ptsName: string;
  readonly _socket: ReadStream;
}

/**
 * The package's own stream would wait until the program has read everything, and all of Vantor with
 * it: for ever, when a text is pasted into one that never reads.
 */
function createInput({ fd, _socket: stream }: UnixPty): (data: string) => void {
  const unread: Buffer[] = [];
  let unreadBytes = 0;

  function offer() {
    try {
      // Once the stream is destroyed, the descriptor's number may be another file's.
      for (let [next] = unread; next && !stream.destroyed; [next] = unread) {
        const taken = writeSync(fd, next);
        unreadBytes -= taken;
        if (taken < next.length) unread[0] = next.subarray(taken);
        else unread.shift();
      }
    } catch (error) {
      // Any other means that the program has gone.
      if ((error as NodeJS.ErrnoException).code === "EAGAIN") setTimeout(offer, OFFER_AGAIN_MS);
    }
  }

  return (data) => {
    const bytes = Buffer.from(data);
    if (unreadBytes + bytes.length > MAX_UNREAD_BYTES) return;
    unreadBytes += bytes.length;
    if (unread.push(bytes) === 1) offer();
  };
}

/**
 * Two things would cut off a program's last words. The system's notice that nobody has the terminal
 * open any more overtakes what is still to be read: so it stays open here. And the package destroys
 * its stream 200 ms after the program's end, read or not: so the rest is read right then.
 */
function readToTheEnd({ fd, ptsName, _socket: stream }: UnixPty) {
  const device = openSync(ptsName, constants.O_RDWR | constants.O_NOCTTY);
  stream.once("close", () => closeSync(device));
  const { destroy } = stream;
  stream.destroy = (error) => {
    stream.destroy = destroy;
    const buffer = Buffer.alloc(MAX_REST_BYTES);
    const rest = buffer.subarray(0, readAvailable(fd, buffer));
    if (rest.length > 0) stream.push(rest);
    // A paused stream has kept some of its output.
    while (stream.read() !== null);
    return stream.destroy(error);
  };
}

/** Never waits. Programs that outlive their shell could go on writing for ever. */
function readAvailable(fd: number, buffer: Buffer): number {
  let length = 0;
  try {
    while (length < buffer.length) {
      const read = readSync(fd, buffer, length, buffer.length - length, null);
      if (read === 0) break;
      length += read;
    }
  } catch {
    // Nothing more is there.
  }
  return length;
}

/** The terminal itself would open, and only its first line would tell that there is no program. */
function requireStartable(file: string, { cwd, env }: Pick<PtyLaunch, "cwd" | "env">) {
  const program = isAbsolute(file) ? file : resolveExecutableName(file, env.PATH ?? "");
  if (!program) throw new Error(`${file} was not found`);
  accessSync(program, constants.X_OK);
  if (!statSync(cwd).isDirectory()) throw new Error(`${cwd} is not a folder`);
}

import { accessSync, chmodSync, constants, statSync } from "node:fs";
import { createRequire } from "node:module";
import { isAbsolute } from "node:path";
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
  /** Ends the program as a closed terminal window does, and by force if it stays. */
  close(): void;
  onData(listener: (text: string) => void): void;
  /** Called once, also after `close`. */
  onExit(listener: (end: { exitCode: number }) => void): void;
}

export interface PtyAdapter {
  /** Throws when the program can't be started. */
  open(launch: PtyLaunch): PtyHandle;
}

type NodePty = typeof import("@lydell/node-pty");

/** Starts programs, shells above all, in terminals of their own. */
export function createPtyAdapter(platform: NodeJS.Platform = process.platform): PtyAdapter {
  // Compiled, and only of use once somebody opens a terminal.
  const load = createRequire(import.meta.url);
  const { spawn } = load("@lydell/node-pty") as NodePty;
  if (platform !== "win32") {
    try {
      // macOS starts programs through it, and unpacking may have taken the right to run it.
      chmodSync(load.resolve(`@lydell/node-pty-${platform}-${process.arch}/spawn-helper`), 0o755);
    } catch {
      // Other systems do without.
    }
  }

  return {
    open({ file, args, ...options }) {
      requireStartable(file, options, platform);
      const terminal = spawn(file, args, { ...options, name: "xterm-256color" });
      if (platform !== "win32") guardGroup(terminal.pid, terminal.onExit);
      let hasEnded = false;
      terminal.onExit(() => {
        hasEnded = true;
      });
      return {
        pid: terminal.pid,
        write: (data) => terminal.write(data),
        resize: (cols, rows) => terminal.resize(cols, rows),
        close() {
          // Its number may be somebody else's by now.
          if (hasEnded) return;
          terminal.kill();
          endProcessGroup(terminal);
        },
        onData: (listener) => void terminal.onData(listener),
        onExit: (listener) => void terminal.onExit(({ exitCode }) => listener({ exitCode })),
      };
    },
  };
}

/** The terminal itself would open, and only its first line would tell that there is no program. */
function requireStartable(
  file: string,
  { cwd, env }: Pick<PtyLaunch, "cwd" | "env">,
  platform: NodeJS.Platform,
) {
  const program = isAbsolute(file)
    ? file
    : resolveExecutableName(file, env.PATH ?? "", { platform });
  if (!program) throw new Error(`${file} was not found`);
  accessSync(program, constants.X_OK);
  if (!statSync(cwd).isDirectory()) throw new Error(`${cwd} is not a folder`);
}

import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { commandForSpawn } from "./executables";
import { guardProcessGroup, releaseProcessGroup } from "./process-guard";
import { selfRegistering } from "./self-registering";

const FORCE_AFTER_MS = 2000;
const EMPTY_CHECK_MS = 5000;
const QUIET_CHECK_MS = 100;
const QUIET_CHECKS = 3;

/**
 * Starts a program without a shell, as the leader of a process group of its own. The group ends
 * with this process, however that happens.
 */
export function spawnInGroup(
  file: string,
  args: readonly string[],
  options: SpawnOptions,
): ChildProcess {
  const detached = process.platform !== "win32";
  const { file: program, args: values, ...quoting } = commandForSpawn(file, args);
  const fixed = { ...quoting, shell: false, windowsHide: true, detached };
  // The guard must know of the program before it can do anything, since this process may be killed
  // while it starts.
  const early = detached ? selfRegistering(program, values, options) : undefined;
  const child = early
    ? spawn(early.file, early.args, { ...options, ...fixed, stdio: early.stdio })
    : spawn(program, values, { ...options, ...fixed });
  const { pid } = child;
  if (pid !== undefined && detached) guardGroup(pid, (listener) => child.on("exit", listener));
  return child;
}

/** What its leader leaves running stays guarded until it ends: the number may then be reused. */
export function guardGroup(leader: number, onExit: (listener: () => void) => unknown): void {
  guardProcessGroup(leader);
  onExit(function releaseWhenEmpty() {
    if (signalGroup(leader, 0)) setTimeout(releaseWhenEmpty, EMPTY_CHECK_MS).unref();
    else releaseProcessGroup(leader);
  });
}

/** Ends a program and all that it started: by request first, by force two seconds later. */
export function endProcessGroup(
  child: { pid?: number | undefined; kill(): unknown },
  request: NodeJS.Signals = "SIGTERM",
): void {
  const { pid } = child;
  if (pid === undefined) return;
  if (process.platform === "win32") {
    const options = { stdio: "ignore", windowsHide: true } as const;
    spawn("taskkill", ["/PID", String(pid), "/T", "/F"], options).on("error", () => child.kill());
    return;
  }
  if (!signalGroup(pid, request)) {
    // It may lead no group of its own.
    child.kill();
    return;
  }
  setTimeout(() => {
    signalGroup(pid, "SIGKILL");
    releaseProcessGroup(pid);
  }, FORCE_AFTER_MS).unref();
}

/** False when no process of the group is left. */
function signalGroup(leader: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-leader, signal);
  } catch {
    return false;
  }
}

export interface ProcessEnd {
  /** Null when a signal ended the program. */
  code: number | null;
  signal: NodeJS.Signals | null;
}

/**
 * Settles when the program has ended and its output is read; fails when it could not be started.
 * What it left running in the background may hold the pipes open for ever: once these have been
 * quiet for a moment after its end, they are let go.
 */
export function processEnd(child: ChildProcess): Promise<ProcessEnd> {
  const outputs = [child.stdout, child.stderr].filter((stream) => stream !== null);
  return new Promise((resolve, reject) => {
    child.on("error", reject);
    child.on("close", (code, signal) => resolve({ code, signal }));
    child.on("exit", () => {
      let quietChecks = 0;
      for (const output of outputs) {
        output.on("data", () => {
          quietChecks = 0;
        });
      }
      const check = setInterval(() => {
        quietChecks += 1;
        if (quietChecks >= QUIET_CHECKS) for (const output of outputs) output.destroy();
      }, QUIET_CHECK_MS);
      child.on("close", () => clearInterval(check));
    });
  });
}

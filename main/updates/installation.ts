import { spawn } from "node:child_process";
import { runCommand } from "../../base/run-command";

/** Vantor as it lies on the disk, and how another version takes its place. */
export interface Installation {
  /** Whether it can be replaced by Vantor itself. */
  detectInPlaceUpdate(): Promise<boolean>;
  /** Where the next version is kept until then. A later one replaces it. */
  downloadPath: string;
  /** What can go wrong with the next version has to show here, while nothing is at stake. */
  prepare(): Promise<void>;
  /** Quick, since the user may type again. When it fails, this version is whole. */
  exchange(): Promise<void>;
  /** Starts the next version while this one ends: it waits and then takes its place. */
  start(): void;
}

/** What a program of the system prints about a file, errors included; throws when it fails. */
export type Ask = (
  file: string,
  args: readonly string[],
  options: { timeoutMs: number; env?: NodeJS.ProcessEnv },
) => Promise<string>;

/** On a full disk each file is an error. Ended for too many of them, a program would not clean up. */
const MAX_REPORT_BYTES = 16 * 1024 * 1024;
const FULL_DISK = /No space left on device|Disk quota exceeded/;

export const askSystem: Ask = async (file, args, options) => {
  const result = await runCommand(file, args, {
    ...options,
    env: { ...(options.env ?? process.env), LC_ALL: "C" },
    maxBytes: MAX_REPORT_BYTES,
    withErrors: true,
  });
  const report = result.stdout.toString("utf8");
  if (result.code !== 0 || result.stopped) {
    const error = new Error(`${file} has failed: ${report}`);
    throw FULL_DISK.test(report) ? Object.assign(error, { code: "ENOSPC" }) : error;
  }
  return report;
};

/** Nothing that ends with this process may be left in what it starts. */
export function startDetached(
  file: string,
  args: readonly string[],
  options: { cwd: string; env?: NodeJS.ProcessEnv },
): void {
  spawn(file, args, { ...options, detached: true, stdio: "ignore", windowsHide: true })
    .on("error", (error) => console.error("The new version did not start:", error))
    .unref();
}

import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { open, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, isAbsolute, join } from "node:path";
import { withoutRelativeFolders } from "../../base/executables";

const SHELL_LIMIT_MS = 3000;
const KEPT_MS = 15_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;
/** What tmux tells the shells in it. No server can be there, nor be started there. */
const IN_TMUX = { TMUX: "/dev/null/tmux,0,0" };

/**
 * The search path that the user's shell sets up, which an application started from the desktop does
 * not get. Marks tell it apart from what start-up files print. It takes as long as the shell does.
 */
export async function readLoginShellPath(
  env: NodeJS.ProcessEnv = process.env,
): Promise<string | undefined> {
  const shell = env.SHELL ?? "";
  if (process.platform === "win32" || !isAbsolute(shell)) return undefined;
  const path = basename(shell) === "fish" ? "(string join : $PATH)" : '"$PATH"';
  const script = `printf "__VANTOR_PATH__%s__END__" ${path}`;
  async function ask(shellEnv: NodeJS.ProcessEnv) {
    const output = await outputOfShell(shell, ["-ilc", script], shellEnv);
    const [, value] = /__VANTOR_PATH__(.*?)__END__/s.exec(output) ?? [];
    return withoutRelativeFolders(value ?? "") || undefined;
  }
  try {
    // A start-up file that ends in `exec tmux` leaves that out in tmux, but others leave out folders.
    return (await ask(env)) ?? (env.TMUX ? undefined : await ask({ ...env, ...IN_TMUX }));
  } catch {
    return undefined;
  }
}

/**
 * Nobody ends this shell, also not when Vantor quits: start-up files take locks, and one that is left
 * behind holds up every shell that the user opens. It prints to a file, since a pipe that breaks would
 * end it too. Empty when it fails.
 */
async function outputOfShell(file: string, args: string[], env: NodeJS.ProcessEnv) {
  const path = join(tmpdir(), `vantor-path-${randomUUID()}`);
  const output = await open(path, "wx+", 0o600);
  try {
    const child = spawn(file, args, {
      env,
      detached: true,
      stdio: ["ignore", output.fd, "ignore"],
    });
    child.unref();
    const ended = new Promise<number | null>((resolve, reject) => {
      child.on("exit", resolve);
      child.on("error", reject);
    });
    // Both ends are open: it goes when the last of them closes.
    await Promise.all([rm(path, { force: true }), ended]);
    if ((await ended) !== 0) return "";
    const { buffer, bytesRead } = await output.read(Buffer.alloc(MAX_OUTPUT_BYTES), {
      position: 0,
    });
    return buffer.toString("utf8", 0, bytesRead);
  } finally {
    await output.close();
  }
}

let known: { endedAt?: number; value: Promise<string | undefined> } | undefined;

/** One shell for all who ask at the same time or shortly after: it can be slow to start. */
export function loginShellPath(): Promise<string | undefined> {
  if (!known || performance.now() - (known.endedAt ?? performance.now()) > KEPT_MS) {
    const reading: NonNullable<typeof known> = { value: readLoginShellPath() };
    void reading.value.then(() => {
      reading.endedAt = performance.now();
    });
    known = reading;
  }
  return known.value;
}

/** The search path for whoever can do without it: nothing when the shell is not ready by then. */
export function cachedLoginShellPath(): Promise<string | undefined> {
  return new Promise((resolve) => {
    const limit = setTimeout(resolve, SHELL_LIMIT_MS, undefined);
    void loginShellPath().then((path) => {
      clearTimeout(limit);
      resolve(path);
    });
  });
}

import { basename, isAbsolute } from "node:path";
import { withoutRelativeFolders } from "../../base/executables";
import { runCommand } from "../../base/run-command";

const SHELL_LIMIT_MS = 3000;
const KEPT_MS = 15_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;

/**
 * The search path that the user's shell sets up, which an application started from the desktop does
 * not get. Marks tell it apart from what start-up files print.
 */
export async function readLoginShellPath(
  env: NodeJS.ProcessEnv = process.env,
): Promise<string | undefined> {
  const shell = env.SHELL ?? "";
  if (process.platform === "win32" || !isAbsolute(shell)) return undefined;
  const path = basename(shell) === "fish" ? "(string join : $PATH)" : '"$PATH"';
  const script = `printf "__VANTOR_PATH__%s__END__" ${path}`;
  try {
    const { code, stdout } = await runCommand(shell, ["-ilc", script], {
      env,
      maxBytes: MAX_OUTPUT_BYTES,
      timeoutMs: SHELL_LIMIT_MS,
    });
    if (code !== 0) return undefined;
    const [, value] = /__VANTOR_PATH__(.*?)__END__/s.exec(stdout.toString("utf8")) ?? [];
    return withoutRelativeFolders(value ?? "") || undefined;
  } catch {
    return undefined;
  }
}

let known: { at: number; value: Promise<string | undefined> } | undefined;

/** The same for whoever asks again within some seconds: shells can be slow to start. */
export function cachedLoginShellPath(): Promise<string | undefined> {
  const now = Date.now();
  if (!known || now - known.at > KEPT_MS) known = { at: now, value: readLoginShellPath() };
  return known.value;
}

import { spawnInGroup } from "../../../base/process-group";
import { runCommand } from "../../../base/run-command";
import { followLogin } from "./acp-sign-in";
import { type CursorLaunch, type CursorPlace, cursorLaunchCandidates } from "./cursor-cli";
import { cursorStatusFormatSupported, cursorVersionLine } from "./cursor-output";

export const VERSION_MS = 15_000;
export const STATUS_MS = 20_000;
export const MODELS_MS = 30_000;

const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;

/** Cursor's web site and the service that signs in for it. */
const SIGN_IN_HOSTS = ["cursor.com", "www.cursor.com", "authenticator.cursor.sh"];

/** Unlike other agents, this one gets the user's environment, without what Vantor keeps in it. */
export function cursorEnvironment(parent: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(
    Object.entries(parent).filter(([name]) => !/^VANTOR_(?:SECRET|KEYRING)_/.test(name)),
  );
}

/** Runs one command of the agent's command line. The code is 1 also when it did not end by itself. */
export async function runCursor(
  { file, args: launchArgs }: CursorLaunch,
  args: readonly string[],
  timeoutMs: number,
  env: NodeJS.ProcessEnv,
  { withErrors = false } = {},
): Promise<{ code: number; output: string }> {
  const options = { env, timeoutMs, withErrors, maxBytes: MAX_OUTPUT_BYTES };
  try {
    const { code, stdout, stopped } = await runCommand(file, [...launchArgs, ...args], options);
    return { code: stopped ? 1 : (code ?? 1), output: stdout.toString("utf8") };
  } catch {
    return { code: 1, output: "" };
  }
}

export async function isCursorAgent(
  launch: CursorLaunch,
  env: NodeJS.ProcessEnv,
): Promise<boolean> {
  const { code, output } = await runCursor(launch, ["--version"], VERSION_MS, env);
  return code === 0 && cursorVersionLine(output) !== null;
}

/**
 * Finds a command line that works, and one that can tell its state as JSON if there is any. Those
 * that can't are remembered in `olderFiles`.
 */
export async function findCursor(
  place: CursorPlace,
  env: NodeJS.ProcessEnv,
  olderFiles: Set<string>,
): Promise<CursorLaunch | undefined> {
  let fallback: CursorLaunch | undefined;
  for (const launch of cursorLaunchCandidates(place)) {
    if (!(await isCursorAgent(launch, env))) continue;
    fallback ??= launch;
    if (olderFiles.has(launch.file)) continue;
    const withErrors = true;
    const { output } = await runCursor(launch, STATUS_ARGS, STATUS_MS, env, { withErrors });
    if (cursorStatusFormatSupported(output)) return launch;
    olderFiles.add(launch.file);
  }
  return fallback;
}

export const STATUS_ARGS = ["status", "--format", "json"];

/** Signs in by way of the browser, which is sent to the address that the command prints. */
export function startLiveLogin(
  launch: CursorLaunch,
  env: NodeJS.ProcessEnv,
  openExternal: (url: string) => void,
) {
  const child = spawnInGroup(launch.file, [...launch.args, "login"], {
    env: { ...env, NO_OPEN_BROWSER: "1" },
    stdio: ["ignore", "pipe", "pipe"],
  });
  return followLogin(child, isSignInPage, openExternal);
}

function isSignInPage({ protocol, hostname, pathname, searchParams }: URL): boolean {
  const isComplete = pathname !== "/loginDeepControl" || Boolean(searchParams.get("uuid"));
  return protocol === "https:" && SIGN_IN_HOSTS.includes(hostname) && isComplete;
}

import { endProcessGroup, processEnd, spawnInGroup } from "../../base/process-group";
import { createLoginReader } from "./acp-login-reader";
import { type CursorLaunch, type CursorPlace, cursorLaunchCandidates } from "./cursor-cli";
import { cursorStatusFormatSupported, cursorVersionLine } from "./cursor-output";

export const VERSION_MS = 15_000;
export const STATUS_MS = 20_000;
export const MODELS_MS = 30_000;

const MAX_OUTPUT_LENGTH = 4 * 1024 * 1024;

/** Cursor's web site and the service that signs in for it. */
const SIGN_IN_HOSTS = ["cursor.com", "www.cursor.com", "authenticator.cursor.sh"];

/** Unlike other agents, this one gets the user's environment, without what Vantor keeps in it. */
export function cursorEnvironment(parent: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(
    Object.entries(parent).filter(([name]) => !/^VANTOR_(?:SECRET|KEYRING)_/.test(name)),
  );
}

interface CursorOutput {
  /** 1 also for a command that could not run to its end. */
  code: number;
  stdout: string;
  stderr: string;
}

export function startCursor(
  { file, args: launchArgs }: CursorLaunch,
  args: readonly string[],
  options: Parameters<typeof spawnInGroup>[2],
) {
  return spawnInGroup(file, [...launchArgs, ...args], options);
}

/** Runs one command of the agent's command line. */
export async function runCursor(
  launch: CursorLaunch,
  args: readonly string[],
  timeoutMs: number,
  env: NodeJS.ProcessEnv,
): Promise<CursorOutput> {
  const child = startCursor(launch, args, { env, stdio: ["ignore", "pipe", "pipe"] });
  const output = { stdout: "", stderr: "" };
  let isStopped = false;
  const stop = () => {
    isStopped = true;
    endProcessGroup(child);
  };
  for (const name of ["stdout", "stderr"] as const) {
    child[name]?.setEncoding("utf8").on("data", (text: string) => {
      if (output[name].length < MAX_OUTPUT_LENGTH) output[name] += text;
      else if (!isStopped) stop();
    });
  }
  const timer = setTimeout(stop, timeoutMs);
  try {
    const { code } = await processEnd(child);
    return { ...output, code: isStopped ? 1 : (code ?? 1) };
  } catch {
    return { ...output, code: 1 };
  } finally {
    clearTimeout(timer);
  }
}

export async function isCursorAgent(
  launch: CursorLaunch,
  env: NodeJS.ProcessEnv,
): Promise<boolean> {
  const { code, stdout } = await runCursor(launch, ["--version"], VERSION_MS, env);
  return code === 0 && cursorVersionLine(stdout) !== null;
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
    if (olderFiles.has(launch.file) || !(await isCursorAgent(launch, env))) continue;
    fallback ??= launch;
    const { stderr, stdout } = await runCursor(launch, STATUS_ARGS, STATUS_MS, env);
    if (cursorStatusFormatSupported(stderr, stdout)) return launch;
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
  const child = startCursor(launch, ["login"], {
    ...{ env: { ...env, NO_OPEN_BROWSER: "1" }, stdio: ["ignore", "pipe", "pipe"] },
  });
  const read = createLoginReader(isSignInPage, openExternal);
  for (const output of [child.stdout, child.stderr]) output?.setEncoding("utf8").on("data", read);
  void processEnd(child).then(
    () => read("\n"),
    () => undefined,
  );
  return { stop: () => endProcessGroup(child) };
}

function isSignInPage({ protocol, hostname, pathname, searchParams }: URL): boolean {
  const isComplete = pathname !== "/loginDeepControl" || Boolean(searchParams.get("uuid"));
  return protocol === "https:" && SIGN_IN_HOSTS.includes(hostname) && isComplete;
}

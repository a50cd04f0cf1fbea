import type { ChildProcess } from "node:child_process";
import { rm, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { onTestFinished, TestRunner } from "vitest";
import { spawnInGroup } from "../base/process-group";
import { startProcessGuard } from "../base/process-guard";
import { readDebugPort } from "./debug-port";
import { temporaryFolder } from "./temporary-folder";

const root = resolve(import.meta.dirname, "..");
const START_LIMIT_MS = 30_000;

/** What `scripts/build.mjs` has built for the tests. */
export const outFolder = join(root, process.env.VANTOR_TEST_OUT ?? "out");

export interface AppOptions {
  /** A folder from an earlier start: what was stored there is found again. */
  home?: string;
  env?: Record<string, string>;
  /** The folder that `scripts/build.mjs` built into. */
  out?: string;
  /** Another main program in that folder than the application's own. */
  program?: string;
  /** Where the pages are expected to have started. */
  waitUntilStarted?: boolean;
}

export interface App {
  page: Page;
  browser: Browser;
  process: ChildProcess;
  /** Holds `userData` and whatever else a test keeps beside it. */
  home: string;
  userData: string;
  /** What the main process has printed so far. */
  output(): string;
  /** Every window's page; a new one appears here soon after it opened. */
  pages(): Page[];
  /** Quits as a user would, and settles when the process has ended. */
  stop(): Promise<void>;
  /** Ends the main process with no chance to say goodbye. */
  kill(): Promise<void>;
}

/** The whole of Vantor, without a display, on stores of its own. */
export async function startApp(options: AppOptions = {}): Promise<App> {
  const env = { VANTOR_DEBUG_PORT: "0", ...options.env };
  const { child, ended, home, userData, output } = await launch({ ...options, env });
  const { browser, pages, page } = await connectToWindow(userData, () => {
    if (child.exitCode !== null) throw new Error(`Vantor ended while it started:\n${output()}`);
  });
  if (options.waitUntilStarted !== false) {
    // Looks at every frame: a selector is looked for twice a second at last.
    await page.waitForFunction(
      () => document.querySelector<HTMLElement>("#startup-screen")?.hidden,
      undefined,
      { timeout: START_LIMIT_MS },
    );
  }

  async function end(signal: NodeJS.Signals) {
    child.kill(signal);
    await ended;
    await browser.close().catch(() => undefined);
  }

  return {
    page,
    browser,
    process: child,
    home,
    userData,
    output,
    pages,
    stop: () => end("SIGTERM"),
    kill: () => end("SIGKILL"),
  };
}

/** The process alone, as a user starts it: nobody looks into its window. */
export async function launch(options: AppOptions, ...channels: "ipc"[]) {
  const { env = {}, out = outFolder, program = "main.mjs" } = options;
  // Short, since the paths of local sockets may not be longer than 103 characters.
  const home = options.home ?? temporaryFolder();
  const userData = join(home, "Vantor Dev");
  await rm(join(userData, "browser", "DevToolsActivePort"), { force: true });
  // Else downloads would land among the developer's own.
  await writeFile(join(home, "user-dirs.dirs"), `XDG_DOWNLOAD_DIR="${join(home, "Downloads")}"\n`);

  const { DISPLAY: _display, WAYLAND_DISPLAY: _wayland, ...inherited } = process.env;
  // Nothing outlives its test, nor the process that runs the tests, however these end.
  startProcessGuard();
  const child = spawnInGroup(process.execPath, [join(out, "main", program)], {
    env: { ...inherited, XDG_CONFIG_HOME: home, ...env },
    stdio: ["ignore", "pipe", "pipe", ...channels],
  });
  if (TestRunner.getCurrentTest()) onTestFinished(() => void child.kill("SIGKILL"));
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding("utf8").on("data", (text: string) => {
      output += text;
    });
  }
  const ended = new Promise<void>((done) => child.on("exit", () => done()));
  return { child, ended, home, userData, output: () => output };
}

/** The windows of a Vantor that runs on this data, or is about to start. */
export async function connectToWindow(userData: string, checkAlive?: () => void) {
  const port = await readDebugPort(join(userData, "browser"), checkAlive);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  // Without a listener Playwright lets every page go that asks to stay, at times before Vantor
  // has answered.
  for (const context of browser.contexts()) context.on("dialog", () => undefined);
  const pages = () =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .filter((page) => page.url().startsWith("https://vantor.internal/"));
  return { browser, pages, page: await waitFor(() => pages()[0], "the window") };
}

async function waitFor<T>(look: () => T | undefined, what: string): Promise<T> {
  const limit = Date.now() + START_LIMIT_MS;
  for (;;) {
    const found = look();
    if (found !== undefined) return found;
    if (Date.now() > limit) throw new Error(`${what} did not appear`);
    await new Promise((later) => setTimeout(later, 20));
  }
}

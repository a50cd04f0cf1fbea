import { spawn } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type CDPSession, chromium } from "playwright-core";
import { WINDOW_BROWSER, withoutFeatures } from "../desktop/browser-process";
import { findBrowser } from "../desktop/find-browser";
import { startApp } from "./app";
import { readDebugPort } from "./debug-port";

/*
 * From the start of the process until a typed key shows in the window, against the second frame of
 * a bare window of the same browser; and the memory of both a moment later. In turns, medians.
 */
const ROUNDS = 12;
/** Memory differs little from start to start. What a start leaves behind is collected a while later. */
const MEMORY_ROUNDS = 2;
const SETTLE_MS = 30_000;
/** The user's shell, which Vantor asks for its settings, can outlive a short run. */
const REST_MS = 1000;

interface Sample {
  ms: number;
  megabytes: number | undefined;
}

const nextFrame = (then: string) => `new Promise((done) => requestAnimationFrame(() => ${then}))`;

/**
 * The test tool's own ways to look at a page and to press a key begin with large scripts and many
 * questions, which would be half of what is measured.
 */
async function evaluate(session: CDPSession, expression: string): Promise<number> {
  for (;;) {
    const answer = await session
      .send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true })
      .catch(() => undefined);
    if (answer && !answer.exceptionDetails) return answer.result.value;
    // The page was still on its way.
  }
}

async function measureVantor(home: string, withMemory = false): Promise<Sample> {
  const started = Date.now();
  const app = await startApp({ home, waitUntilStarted: false });
  const session = await app.page.context().newCDPSession(app.page);
  await evaluate(
    session,
    `new Promise((done) => {
    const look = () => {
      // What is typed before the start-up screen begins to fade is lost.
      if (!document.querySelector("#startup-screen[data-state]")) return requestAnimationFrame(look);
      document.querySelector("#agent-prompt").focus();
      done();
    };
    look();
  })`,
  );
  await session.send("Input.dispatchKeyEvent", { type: "keyDown", key: "v", text: "v" });
  const shown = await evaluate(session, nextFrame("done(Date.now())"));
  const megabytes = withMemory ? await memoryOf(app.process.pid) : undefined;
  await app.stop();
  await pause(REST_MS);
  return { ms: shown - started, megabytes };
}

async function measureBareWindow(withMemory: boolean): Promise<Sample> {
  const profile = mkdtempSync(join(tmpdir(), "v-"));
  const started = Date.now();
  const flags = [
    "--headless=new",
    // As large as Vantor's own.
    "--window-size=1200,760",
    "--no-first-run",
    "--disable-background-networking",
    // As Vantor's own window does without them.
    withoutFeatures(WINDOW_BROWSER.disabledFeatures, true),
  ];
  const asRoot = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  const page = "data:text/html,<textarea autofocus></textarea>";
  const child = spawn(
    findBrowser(),
    [...flags, ...asRoot, "--remote-debugging-port=0", `--user-data-dir=${profile}`, page],
    { stdio: "ignore" },
  );
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${await readDebugPort(profile)}`);
  const [window] = browser.contexts()[0]?.pages() ?? [];
  if (!window) throw new Error("The bare window has no page");
  const session = await window.context().newCDPSession(window);
  const shown = await evaluate(session, nextFrame("requestAnimationFrame(() => done(Date.now()))"));
  const megabytes = withMemory ? await memoryOf(child.pid) : undefined;
  const ended = new Promise((done) => child.on("exit", done));
  await browser.newBrowserCDPSession().then((session) => session.send("Browser.close"));
  await ended;
  await pause(REST_MS);
  rmSync(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  return { ms: shown - started, megabytes };
}

/** Of a process and all that it started, shared pages divided among those who share them. */
async function memoryOf(leader = 0): Promise<number> {
  await pause(SETTLE_MS);
  const parents = new Map<number, number>();
  for (const name of readdirSync("/proc").filter((entry) => /^\d+$/.test(entry))) {
    const stat = readOrEmpty(`/proc/${name}/stat`);
    parents.set(Number(name), Number(stat.slice(stat.lastIndexOf(")")).split(" ")[2]));
  }
  const belongs = (pid: number): boolean =>
    pid === leader || (pid > 1 && belongs(parents.get(pid) ?? 0));
  const kilobytes = [...parents.keys()]
    .filter(belongs)
    .map((pid) =>
      Number(/^Pss:\s+(\d+)/m.exec(readOrEmpty(`/proc/${pid}/smaps_rollup`))?.[1] ?? 0),
    );
  return kilobytes.reduce((sum, each) => sum + each, 0) / 1024;
}

function pause(ms: number) {
  return new Promise((later) => setTimeout(later, ms));
}

function readOrEmpty(file: string) {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}

function median(numbers: number[]) {
  return numbers.sort((one, other) => one - other)[Math.floor(numbers.length / 2)] ?? 0;
}

const home = mkdtempSync(join(tmpdir(), "v-"));
const samples: { vantor: Sample; bare: Sample }[] = [];
await measureVantor(home);
for (let round = 0; round < ROUNDS; round += 1) {
  const withMemory = round < MEMORY_ROUNDS;
  samples.push({
    vantor: await measureVantor(home, withMemory),
    bare: await measureBareWindow(withMemory),
  });
}
const of = (who: "vantor" | "bare", what: keyof Sample) =>
  median(samples.flatMap((sample) => sample[who][what] ?? []));
for (const [label, what, unit, aim] of [
  ["first typed key shown", "ms", "ms", 1.8],
  ["idle memory", "megabytes", "MB", 1.25],
] as const) {
  const [vantor, bare] = [of("vantor", what), of("bare", what)];
  const ratio = (vantor / bare).toFixed(2);
  console.log(
    `${label}: ${Math.round(vantor)} ${unit}, a bare window ${Math.round(bare)} ${unit}, ratio ${ratio} (aim ${aim})`,
  );
}
rmSync(home, { recursive: true, force: true, maxRetries: 5 });
process.exit();

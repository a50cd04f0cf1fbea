import { join, resolve } from "node:path";
import { build } from "esbuild";
import { type Browser, chromium, type Page } from "playwright-core";
import { WINDOW_BROWSER, withoutFeatures } from "../desktop/browser-process";
import { findBrowser } from "../desktop/find-browser";
import { assembleMarkup, pageWorkers, styleSheets } from "../scripts/build.mjs";

const root = resolve(import.meta.dirname, "..");
const ORIGIN = "https://vantor.internal/";

export interface StageOptions {
  /**
   * TypeScript that runs in the page in place of the start-up. Its imports start from `page/`, and
   * `vantor` is there as in the window.
   */
  script: string;
  /** What the main process would answer, by channel. Others fail as an unknown channel does. */
  answers?: Record<string, (payload: unknown) => unknown>;
  /** Markup for the body; the whole page's own when left out. */
  markup?: string;
  size?: { width: number; height: number };
}

export interface Stage {
  page: Page;
  /** Every request and notice that the page sent, in order. */
  sent: { channel: string; payload: unknown }[];
  push(channel: string, payload?: unknown): Promise<void>;
  /** What the page takes for the milliseconds since its start. They stand still from then on. */
  setTime(ms: number): Promise<void>;
  close(): Promise<void>;
}

// Browser, styles and programs cost more than most tests, so all stages of a file share them. The
// browser ends with their process.
let browser: Promise<Browser> | undefined;
let styleSheet: Promise<string> | undefined;
const programs = new Map<string, Promise<string>>();

/** What `make` answers for this source, made once. */
function bundled(source: string, make: (source: string) => Promise<string>): Promise<string> {
  const known = programs.get(source) ?? make(source);
  programs.set(source, known);
  return known;
}

/** One panel in a real browser with a scripted main process: for tests and for looking at it. */
export async function openStage(options: StageOptions): Promise<Stage> {
  const { script, answers = {}, markup, size = { width: 1200, height: 760 } } = options;
  const files = new Map<string, { body: string; contentType: string }>();
  styleSheet ??= bundleStyles();
  const [program, styles] = await Promise.all([bundled(script, bundle), styleSheet]);
  files.set("page.js", { body: program, contentType: "text/javascript" });
  files.set("page.css", { body: styles, contentType: "text/css" });
  const body = markup === undefined ? await assembleMarkup() : bodyOnly(markup);
  files.set("", { body, contentType: "text/html" });

  browser ??= chromium.launch({
    executablePath: findBrowser(),
    // Else three processes start for each page in place of one.
    args: [withoutFeatures(WINDOW_BROWSER.disabledFeatures, true)],
  });
  const context = await (await browser).newContext({ viewport: size });
  const page = await context.newPage();
  await page.route(`${ORIGIN}**`, async (route) => {
    const name = new URL(route.request().url()).pathname.slice(1);
    const worker = pageWorkers()[name.replace(/\.js$/, "")];
    const file = worker
      ? { body: await bundled(worker, bundleWorker), contentType: "text/javascript" }
      : files.get(name);
    await route.fulfill(file ?? { status: 404 });
  });

  const sent: Stage["sent"] = [];
  await page.exposeFunction("stageAnswer", async (channel: string, payload: unknown) => {
    sent.push({ channel, payload });
    const answer = answers[channel];
    if (!answer) throw new Error(`No handler registered for '${channel}'`);
    return answer(payload);
  });
  page.on("console", (message) => console.info(`page: ${message.text()}`));
  page.on("pageerror", (error) => console.error("page:", error));
  await page.goto(ORIGIN);

  return {
    page,
    sent,
    push: (channel, payload) =>
      page.evaluate(([name, value]) => stagePush(name as string, value), [channel, payload]),
    setTime: (ms) =>
      page.evaluate((now) => {
        performance.now = () => now;
      }, ms),
    async close() {
      await context.close();
      if (process.env.VITEST) return;
      // A bench would wait for the browser's end.
      await (await browser)?.close();
      browser = undefined;
    },
  };
}

declare function stagePush(channel: string, payload: unknown): void;

async function bundle(script: string) {
  const bridge = `
    import { createVantorApi } from "../bridge/vantor-api";
    const listeners = new Map();
    globalThis.stagePush = (channel, payload) =>
      [...(listeners.get(channel) ?? [])].forEach((listener) => listener(payload));
    globalThis.vantor = createVantorApi({
      request: (channel, payload) =>
        stageAnswer(channel, payload).catch((error) => {
          const message = String(error.message).split("\\n")[0];
          throw new Error("Error invoking remote method '" + channel + "': Error: " + message);
        }),
      notify: (channel) => void stageAnswer(channel).catch(() => undefined),
      listen(channel, listener) {
        const known = listeners.get(channel) ?? [];
        listeners.set(channel, [...known, listener]);
        return () => listeners.set(channel, listeners.get(channel).filter((l) => l !== listener));
      },
      // A file without a name lies on no disk.
      pathsOf: (files) => files.filter(({ name }) => name).map(({ name }) => "/dropped/" + name),
    });`;
  const result = await build({
    stdin: {
      contents: `import "stage:bridge";\n${script}`,
      resolveDir: join(root, "page"),
      loader: "ts",
    },
    plugins: [
      {
        name: "stage",
        setup({ onResolve, onLoad }) {
          onResolve({ filter: /^stage:bridge$/ }, () => ({ path: "bridge", namespace: "stage" }));
          onLoad({ filter: /.*/, namespace: "stage" }, () => ({
            contents: bridge,
            resolveDir: join(root, "page"),
          }));
        },
      },
    ],
    bundle: true,
    write: false,
    format: "esm",
    target: "chrome120",
    logLevel: "warning",
  });
  return result.outputFiles[0]?.text ?? "";
}

async function bundleWorker(file: string) {
  const result = await build({
    entryPoints: [file],
    bundle: true,
    write: false,
    format: "esm",
    target: "chrome120",
    logLevel: "warning",
  });
  return result.outputFiles[0]?.text ?? "";
}

async function bundleStyles() {
  const result = await build({
    stdin: { contents: styleSheets(), resolveDir: root, loader: "css" },
    bundle: true,
    write: false,
    external: ["/assets/*"],
    logLevel: "warning",
  });
  return result.outputFiles[0]?.text ?? "";
}

function bodyOnly(markup: string) {
  return `<!doctype html><html lang="en" data-theme="dark"><meta charset="utf-8">
    <link rel="stylesheet" href="page.css"><script type="module" src="page.js"></script>
    <body>${markup}</body></html>`;
}

import { spawn } from "node:child_process";
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Protocol } from "devtools-protocol";
import { type BrowserProcess, startBrowser } from "./browser-process";
import { type BrowserWindow, createBrowserWindow } from "./browser-window";
import type { Desktop, WindowOptions } from "./desktop";
import type { AnswerRequest } from "./page-bridge";
import { PAGE_ORIGIN, PAGE_URL } from "./page-files";

export interface BrowserDesktopOptions {
  /** The browser keeps its own data here. */
  profileFolder: string;
  /** What the build made: the page in `page`, the injected scripts in `injected`. */
  outFolder: string;
  answer: AnswerRequest;
  mayNavigate(url: string, isMainFrame: boolean): boolean;
  /** A loopback port for tests; never in a packaged build. */
  debugPort?: string;
  onLastWindowClosed(): void;
  onBrowserGone(): void;
}

/** The system's desktop as a Chromium browser and a few of the system's own tools provide it. */
export function createBrowserDesktop(options: BrowserDesktopOptions): Desktop {
  const { profileFolder, outFolder, answer, mayNavigate, debugPort } = options;
  const windows: BrowserWindow[] = [];
  let ending = false;
  /** The next page that appears belongs to whoever waits here. */
  let expectWindow: ((target: Protocol.Target.AttachedToTargetEvent) => void) | undefined;

  const bridgeScript = readFile(join(outFolder, "injected", "bridge-script.js"), "utf8");
  const browser = startBrowser(profileFolder, debugPort).then(async (process) => {
    process.onExit(() => {
      for (const window of windows.splice(0)) window.closed();
      if (!ending) options.onBrowserGone();
    });
    await watchTargets(process);
    return process;
  });
  browser.catch(() => undefined);

  async function watchTargets({ connection }: BrowserProcess) {
    const root = connection.browser;
    root.on("Target.attachedToTarget", (event) => {
      const session = connection.session(event.sessionId);
      if (event.targetInfo.type === "page" && expectWindow) {
        expectWindow(event);
        expectWindow = undefined;
      } else {
        void session.send("Runtime.runIfWaitingForDebugger").catch(() => undefined);
        if (event.targetInfo.type === "page") {
          // Nobody asked for it: the page tried to open a window of its own.
          void root.send("Target.closeTarget", { targetId: event.targetInfo.targetId });
        }
      }
    });
    root.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
      connection.forget(sessionId);
      const at = windows.findIndex((window) => window.targetId === targetId);
      if (at < 0) return;
      const [window] = windows.splice(at, 1);
      window?.closed();
      if (windows.length === 0 && !ending) options.onLastWindowClosed();
    });
    await root.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
    await root.send("Browser.grantPermissions", {
      origin: PAGE_ORIGIN,
      permissions: ["clipboardReadWrite", "clipboardSanitizedWrite"],
    });
  }

  async function openWindow(windowOptions: WindowOptions) {
    const { connection, headless, requestAppWindow } = await browser;
    const attached = new Promise<Protocol.Target.AttachedToTargetEvent>((resolve) => {
      expectWindow = resolve;
    });
    if (headless) {
      const { width, height } = windowOptions;
      await connection.browser.send("Target.createTarget", {
        url: "about:blank",
        newWindow: true,
        width,
        height,
      });
    } else {
      requestAppWindow(PAGE_URL);
    }
    const { sessionId, targetInfo } = await attached;
    const window = createBrowserWindow({
      connection,
      session: connection.session(sessionId),
      target: targetInfo,
      options: windowOptions,
      pageFolder: join(outFolder, "page"),
      bridgeScript: await bridgeScript,
      answer,
      mayNavigate,
    });
    windows.push(window);
    await window.loaded;
    return window;
  }

  return {
    openWindow,
    windows: () => [...windows],
    focusedWindow: () => windows.find((window) => window.focused),
    async workAreas() {
      const { connection, headless } = await browser;
      void connection;
      void headless;
      return [{ x: 0, y: 0, width: 1920, height: 1080 }];
    },
    openFolder: async () => [],
    openFile: async () => [],
    saveFile: async () => undefined,
    cancelDialogs: () => undefined,
    popupMenu: async () => null,
    readClipboardText: async () => "",
    writeClipboardText: async () => undefined,
    readClipboardImage: async () => undefined,
    openUrl: async (url) => void (await openWithSystem(url)),
    openPath: (path) =>
      openWithSystem(path).then(
        () => "",
        (error: Error) => error.message,
      ),
    reveal: async (path) => void (await openWithSystem(dirname(path))),
    trash: async (path) => {
      const { default: trash } = await import("trash");
      await trash(path, { glob: false });
    },
    onPower: () => undefined,
    encryption: {
      available: async () => false,
      encrypt: async () => new Uint8Array(),
      decrypt: async () => new Uint8Array(),
    },
    async dispose() {
      ending = true;
      await Promise.all(windows.map((window) => window.close()));
      await (await browser).end();
    },
  };
}

function openWithSystem(target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn("xdg-open", [target], { stdio: "ignore" });
    child.on("error", reject);
    child.on("exit", (code) => (code === 0 ? resolve() : reject(new Error("Nothing opens it."))));
  });
}

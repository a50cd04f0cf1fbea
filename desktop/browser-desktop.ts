import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Protocol } from "devtools-protocol";
import { type BrowserProcess, startBrowser } from "./browser-process";
import { type BrowserWindow, createBrowserWindow } from "./browser-window";
import type { Desktop, DesktopWindow, PowerEvent, WindowOptions } from "./desktop";
import { openOutside, revealOutside } from "./open-outside";
import { createOsEncryption } from "./os-encryption";
import type { AnswerRequest } from "./page-bridge";
import { PAGE_ORIGIN } from "./page-files";
import { watchPower } from "./power-events";
import type { FileQuestion } from "./window-ui";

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

const PLAIN_QUESTION = {
  button: "Open",
  filters: [],
  multiple: false,
  name: "",
  showHidden: false,
};

/** What a new window shows until its page paints: the page's own background, and no error. */
function blankPage({ title, backgroundColor }: WindowOptions) {
  const markup = `<title>${title}</title><body style="background:${backgroundColor}">`;
  return `data:text/html,${encodeURIComponent(markup)}`;
}

/** The system's desktop as a Chromium browser and a few of the system's own tools provide it. */
export function createBrowserDesktop(options: BrowserDesktopOptions): Desktop {
  const { profileFolder, outFolder, answer, mayNavigate, debugPort } = options;
  const windows: BrowserWindow[] = [];
  const powerListeners: ((event: PowerEvent) => void)[] = [];
  let ending = false;
  let isPowerWatched = false;
  /** The next page that appears belongs to whoever waits here. */
  let expectWindow: ((target: Protocol.Target.AttachedToTargetEvent) => void) | undefined;

  const injected = (name: string) => readFile(join(outFolder, "injected", name), "utf8");
  const bridgeScript = injected("bridge-script.js");
  const mannersScript = injected("page-manners.js");
  const windowUiScript = injected("window-ui.js");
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
      permissions: ["clipboardReadWrite", "clipboardSanitizedWrite", "windowManagement"],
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
      requestAppWindow(blankPage(windowOptions));
    }
    const { sessionId, targetInfo } = await attached;
    const window = createBrowserWindow({
      connection,
      session: connection.session(sessionId),
      target: targetInfo,
      options: windowOptions,
      pageFolder: join(outFolder, "page"),
      bridgeScript: await bridgeScript,
      mannersScript: await mannersScript,
      windowUiScript,
      answer,
      mayNavigate,
    });
    windows.push(window);
    await window.loaded;
    if (!isPowerWatched) {
      isPowerWatched = true;
      // The first window did not wait for this.
      void watchPower((event) => {
        for (const listener of powerListeners) listener(event);
      });
    }
    return window;
  }

  const browserWindow = (window: DesktopWindow | undefined) =>
    windows.find(({ id }) => id === window?.id);

  const frontWindow = () => windows.find(({ focused }) => focused) ?? windows.at(0);

  /** A dialog without a window of its own is drawn in the one that the user looks at. */
  async function chooseFiles(parent: DesktopWindow | undefined, question: FileQuestion) {
    const window = browserWindow(parent) ?? windows.find(({ focused }) => focused) ?? windows.at(0);
    return window ? window.ui.chooseFiles(question) : [];
  }

  return {
    openWindow,
    windows: () => [...windows],
    focusedWindow: () => windows.find((window) => window.focused),
    workAreas: async () => (await frontWindow()?.ui.workAreas()) ?? [],
    openFolder: ({ title, multiple = false, parent }) =>
      chooseFiles(parent, { ...PLAIN_QUESTION, kind: "folder", title, multiple }),
    openFile({ title = "Open File", buttonLabel = "Open", parent, ...rest }) {
      const question = { ...PLAIN_QUESTION, ...rest, kind: "open", title } as const;
      return chooseFiles(parent, { ...question, button: buttonLabel });
    },
    async saveFile({ title = "Save As", suggestedName, parent }) {
      const question = { ...PLAIN_QUESTION, kind: "save", title, name: suggestedName } as const;
      return (await chooseFiles(parent, { ...question, button: "Save" }))[0];
    },
    cancelDialogs() {
      for (const { ui } of windows) ui.cancel();
    },
    popupMenu: async (window, position, entries) =>
      (await browserWindow(window)?.ui.menu(position, entries)) ?? null,
    readClipboardText: async () => (await frontWindow()?.ui.readText()) ?? "",
    writeClipboardText: async (text) => frontWindow()?.ui.writeText(text),
    readClipboardImage: async () => frontWindow()?.ui.readImage(),
    openUrl: openOutside,
    openPath: (path) =>
      openOutside(path).then(
        () => "",
        (error: Error) => error.message,
      ),
    reveal: revealOutside,
    async trash(path) {
      const { default: trash } = await import("trash");
      await trash(path, { glob: false });
    },
    onPower(event, listener) {
      powerListeners.push((happened) => {
        if (happened === event) listener();
      });
    },
    encryption: createOsEncryption("Vantor"),
    async dispose() {
      ending = true;
      await Promise.all(windows.map((window) => window.close()));
      await (await browser).end();
    },
  };
}

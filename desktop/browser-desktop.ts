import { lstat, readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { ThemeChoice } from "../common/settings";
import { watchPages } from "./browser-pages";
import { hasDisplay, startBrowser, WINDOW_BROWSER, windowPreferences } from "./browser-process";
import { type BrowserWindow, createBrowserWindow, pageAddress } from "./browser-window";
import type { Desktop, DesktopWindow, PowerEvent, WindowOptions } from "./desktop";
import { keepDownloads } from "./downloads";
import { askToGiveUp } from "./give-up-question";
import { openOutside, revealOutside } from "./open-outside";
import { createOsEncryption } from "./os-encryption";
import type { AnswerRequest } from "./page-bridge";
import { PAGE_ORIGIN } from "./page-files";
import { watchPower } from "./power-events";
import { isReadOut } from "./screen-reader";
import { createWebBrowser } from "./web-browser";
import { placeBeside } from "./window-place";
import type { FileQuestion } from "./window-ui";

interface BrowserDesktopOptions {
  /** The browser keeps its own data here. */
  profileFolder: string;
  /** What the build made: the page in `page`, the injected scripts in `injected`. */
  outFolder: string;
  answer: AnswerRequest;
  mayNavigate(url: string, isMainFrame: boolean): boolean;
  /** The one that the user has chosen; the system's when left out. */
  theme?: ThemeChoice;
  /** A loopback port for tests; never in a packaged build. */
  debugPort?: string;
  onLastWindowClosed(): void;
  onBrowserGone(): void;
}

const SCREEN_RETRY_MS = 5000;

/** Long enough for a cold start on a slow disk. */
const START_LIMIT_MS = 60_000;

const PLAIN_QUESTION = {
  button: "Open",
  filters: [],
  multiple: false,
  name: "",
  showHidden: false,
};

interface BrowserDesktop extends Desktop {
  /** The browser has been sent on its way. It can open no window yet. */
  launched: Promise<unknown>;
}

/** The system's desktop as a Chromium browser and a few of the system's own tools provide it. */
export function createBrowserDesktop(options: BrowserDesktopOptions): BrowserDesktop {
  const { profileFolder, outFolder, answer, theme = "system", debugPort } = options;
  const windows: BrowserWindow[] = [];
  const powerListeners: ((event: PowerEvent) => void)[] = [];
  let ending = false;
  let isPowerWatched = false;

  const mayNavigate = (url: string, frameId: string) =>
    options.mayNavigate(
      url,
      windows.some(({ targetId }) => targetId === frameId),
    );

  const injected = (name: string) => readFile(join(outFolder, "injected", name), "utf8");
  const bridgeScript = injected("bridge-script.js");
  const mannersScript = injected("page-manners.js");
  const windowUiScript = injected("window-ui.js");
  const frameGuardScript = injected("frame-guard.js");
  const viewLayerScript = injected("view-layer.js");
  const tabGuardScript = injected("tab-guard.js");
  const web = createWebBrowser({
    profile: `${profileFolder}-tabs`,
    async userAgent() {
      const { connection } = await launched;
      return (await connection.browser.send("Browser.getVersion")).userAgent;
    },
    clipboardScript: injected("clipboard-relay.js"),
    onCopied: (content) =>
      void frontWindow()
        ?.ui.writeClipboard(content)
        .catch(() => undefined),
  });
  const headless = !hasDisplay();
  if (headless) console.log("There is no display, so the window runs headless: nobody can see it.");
  const launched = startBrowser({
    ...WINDOW_BROWSER,
    preferences: windowPreferences(theme),
    profile: profileFolder,
    headless,
    ...(debugPort !== undefined && { debugPort }),
  });
  const browser = launched.then(async (process) => {
    const patience = setTimeout(process.end, START_LIMIT_MS);
    try {
      const root = process.connection.browser;
      // The page gets these permissions alone: whatever else it asks for is refused.
      const granted = root.send("Browser.grantPermissions", {
        origin: PAGE_ORIGIN,
        permissions: [
          "clipboardReadWrite",
          "clipboardSanitizedWrite",
          "idleDetection",
          "windowManagement",
        ],
      });
      granted.catch(() => undefined);
      const [pages] = await Promise.all([
        watchPages({
          process,
          mayNavigate,
          answerFirst: (url, frameId) =>
            windows.find(({ targetId }) => targetId === frameId)?.answerFirst(url),
          onClosed: forgetWindow,
        }),
        keepDownloads(
          root,
          join(profileFolder, "downloads"),
          (...download) => !windows.some(({ views }) => views.refuseDownload(...download)),
        ),
      ]);
      void process.ended.then(browserEnded);
      return { ...process, pages, granted };
    } catch {
      ending = true;
      await process.end();
      throw new Error(`The browser that shows the window did not start:\n${await process.ended}`);
    } finally {
      clearTimeout(patience);
    }
  });
  browser.catch(() => undefined);

  function browserEnded(lastWords: string) {
    for (const window of windows.splice(0)) window.closed();
    if (ending) return;
    console.error(`The browser that shows the window has ended:\n${lastWords}`);
    options.onBrowserGone();
  }

  function forgetWindow(closedId: string) {
    const at = windows.findIndex(({ targetId }) => targetId === closedId);
    if (at < 0) return;
    const [window] = windows.splice(at, 1);
    window?.closed();
    if (windows.length === 0 && !ending) options.onLastWindowClosed();
  }

  async function openWindow(windowOptions: WindowOptions) {
    const { connection, headless, pages, granted } = await browser;
    const position = windowOptions.position ?? (await besideFrontWindow(windowOptions));
    const scripts = {
      bridgeScript: await bridgeScript,
      mannersScript: await mannersScript,
      frameGuardScript: await frameGuardScript,
    };
    const window = await pages.open(
      pageAddress(windowOptions),
      ({ sessionId, targetInfo: { targetId } }) => {
        const opened = createBrowserWindow({
          connection,
          session: connection.session(sessionId),
          targetId,
          options: { ...windowOptions, ...(position && { position }) },
          isFirst: windows.length === 0,
          headless,
          maximisedMark: join(profileFolder, "maximised"),
          pageFolder: join(outFolder, "page"),
          ...scripts,
          viewLayerScript,
          tabGuardScript,
          web,
          windowUiScript,
          answer,
          mayNavigate,
          askToGiveUp: async (answered) =>
            !headless && askToGiveUp(connection, pages, targetId, answered),
        });
        windows.push(opened);
        return opened;
      },
    );
    // The browser takes a while to grant them, and the page can begin without.
    await Promise.all([window.loaded, granted]);
    if (!isPowerWatched) {
      isPowerWatched = true;
      // The first window did not wait for this.
      void watchPower(tellPower);
    }
    void watchScreen(window);
    return window;
  }

  function tellPower(event: PowerEvent) {
    for (const listener of powerListeners) listener(event);
  }

  /** The browser knows of the lock screen on every system, if some seconds late. */
  async function watchScreen(window: BrowserWindow) {
    while (!window.destroyed) {
      try {
        await window.ui.screenLocked();
        tellPower("lock-screen");
      } catch {
        // The page is on its way to another one, or gone.
        await wait(SCREEN_RETRY_MS, undefined, { ref: false });
      }
    }
  }

  /** The browser would put it exactly over the other one, which then seems to be gone. */
  async function besideFrontWindow(size: WindowOptions) {
    const frontFirst = windows.toSorted(
      (one, other) => Number(other.focused) - Number(one.focused),
    );
    for (const { bounds, ui } of frontFirst) {
      try {
        return placeBeside(await bounds(), size, await ui.workAreas());
      } catch {
        // It is closing: the next one knows as well.
      }
    }
    return undefined;
  }

  const browserWindow = (window: DesktopWindow | undefined) =>
    windows.find(({ id }) => id === window?.id);

  const frontWindow = () => windows.find(({ focused }) => focused) ?? windows.at(0);

  /** A dialog without a window of its own is drawn in the one that the user looks at. */
  async function chooseFiles(parent: DesktopWindow | undefined, question: FileQuestion) {
    const window = browserWindow(parent) ?? frontWindow();
    return window ? window.ui.chooseFiles(question) : [];
  }

  return {
    launched,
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
    async saveFile({ title = "Save As", suggestedName, parent, ...rest }) {
      const question = { ...PLAIN_QUESTION, ...rest, kind: "save", title } as const;
      return (await chooseFiles(parent, { ...question, name: suggestedName, button: "Save" }))[0];
    },
    cancelDialogs() {
      for (const { ui } of windows) ui.cancel();
    },
    popupMenu: async (window, position, entries) =>
      (await browserWindow(window)?.ui.menu(position, entries)) ?? null,
    views: {
      async create(window, viewOptions) {
        const owner = browserWindow(window);
        if (!owner) throw new Error("The window is gone");
        return owner.views.create(viewOptions);
      },
    },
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
      // The library takes an entry that is not there for one that was moved.
      await lstat(path);
      const { default: trash } = await import("trash");
      await trash(path, { glob: false });
    },
    onPower(event, listener) {
      powerListeners.push((happened) => {
        if (happened === event) listener();
      });
    },
    isReadOut,
    encryption: createOsEncryption("Vantor"),
    async dispose() {
      ending = true;
      await Promise.all(windows.map((window) => window.close()));
      await Promise.all([web.dispose(), browser.then(({ end }) => end())]);
    },
  };
}

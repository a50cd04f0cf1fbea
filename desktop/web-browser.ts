import { randomUUID } from "node:crypto";
import { chmod, mkdir, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { BrowserConnection, BrowserSession } from "./browser-connection";
import { type BrowserProcess, startBrowser } from "./browser-process";
import type { ClipboardContent } from "./layer-operations";
import { createWebClipboard, type WebClipboard } from "./web-clipboard";

const ARGUMENTS = [
  "--auto-reject-capture",
  // It would never be seen, and the page would print for ever.
  "--disable-print-preview",
  // The application's own would not do: without the check that it switches off, any web site could
  // reach servers of this machine. Of several such arguments only the last counts.
  "--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup",
];

const BEGINNING = "about:blank#";

/** True for the empty page that a tab begins with. */
export const isBeginning = (url?: string) => url?.startsWith(BEGINNING) ?? false;

/** A new window that has asked for nothing by then has nothing to ask for. */
const REFUSED_WINDOW_MS = 300;

const TOOLS_LIMIT_MS = 30_000;
const TOOLS_CHECK_MS = 100;

export interface AttachedTab {
  connection: BrowserConnection;
  session: BrowserSession;
  targetId: string;
}

export interface WebBrowser {
  /** An empty page in a window of its own, which waits for its first script. */
  openTab(hooks: TabHooks): Promise<AttachedTab>;
  /** The developer tools of a tab, as a page like it. */
  openDevTools(tab: AttachedTab): Promise<AttachedTab>;
  closeTab(tab: AttachedTab): void;
  provideClipboard(content: ClipboardContent): Promise<void>;
  dispose(): Promise<void>;
}

export interface TabHooks {
  /** A page of any tab has begun a download, which is refused. */
  onDownload(download: Protocol.Browser.DownloadWillBeginEvent): void;
  /** The browser has ended by itself. */
  onGone(): void;
}

export interface WebBrowserInput {
  profile: string;
  clipboardScript: Promise<string>;
  onCopied(content: ClipboardContent): void;
}

interface Running extends BrowserProcess {
  clipboard: Promise<WebClipboard>;
  openPage(): Promise<AttachedTab>;
  /** Settles when the page with that id or first address waits for its first script. */
  attached(key: string): Promise<AttachedTab>;
}

/** A second browser without a window, which runs while there are tabs. */
export function createWebBrowser(input: WebBrowserInput): WebBrowser {
  const { profile, clipboardScript, onCopied } = input;
  let running: Promise<Running> | undefined;
  let ending: Promise<void> | undefined;
  const tabs = new Map<string, TabHooks>();
  /** What ends with the browser, but not for the user. */
  let sessionCookies: Protocol.Network.Cookie[] = [];

  async function start(): Promise<Running> {
    await ending;
    const browser = await startBrowser({
      profile,
      args: ARGUMENTS,
      preferences: DEV_TOOLS_BY_THEMSELVES,
      headless: true,
      env: { PATH: await withIdleOpener(profile) },
    });
    const { connection } = browser;
    const pages = takePages(connection);
    connection.browser.on("Browser.downloadWillBegin", (download) => {
      for (const { onDownload } of tabs.values()) onDownload(download);
    });
    await Promise.all([
      connection.browser.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
      }),
      connection.browser.send("Browser.setDownloadBehavior", {
        behavior: "deny",
        eventsEnabled: true,
      }),
      connection.browser.send("Storage.setCookies", { cookies: sessionCookies }),
    ]);
    const clipboard = pages
      .open()
      .then(async ({ session }) =>
        createWebClipboard(connection, session, await clipboardScript, onCopied),
      );
    clipboard.catch(() => undefined);
    const started = { ...browser, clipboard, openPage: pages.open, attached: pages.attached };
    void browser.ended.then(() => {
      // Ended by itself: whoever asks next gets a new one.
      if (ending) return;
      running = undefined;
      for (const { onGone } of [...tabs.values()]) onGone();
      tabs.clear();
    });
    return started;
  }

  function run(): Promise<Running> {
    running ??= start().catch((error) => {
      running = undefined;
      throw error;
    });
    return running;
  }

  /** Ended in any other way, it would forget the sign-ins of the last seconds. */
  function end(): Promise<void> {
    const browser = running;
    running = undefined;
    if (!browser) return ending ?? Promise.resolve();
    ending = browser
      .then(async ({ connection, end }) => {
        const { cookies } = await connection.browser.send("Storage.getCookies");
        sessionCookies = cookies.filter(({ session }) => session);
        await end();
      })
      .catch(() => undefined)
      .finally(() => {
        ending = undefined;
      });
    return ending;
  }

  return {
    async openTab(hooks) {
      const key = randomUUID();
      // From here on the browser has a reason to run.
      tabs.set(key, hooks);
      try {
        const tab = await (await run()).openPage();
        tabs.set(tab.targetId, hooks);
        return tab;
      } finally {
        tabs.delete(key);
      }
    },
    async openDevTools({ connection, targetId }) {
      const { attached } = await run();
      const opened = await connection.browser.send("Target.openDevTools", { targetId });
      const tools = await attached(opened.targetId);
      await tools.session.send("Page.enable");
      await tools.session.send("Runtime.runIfWaitingForDebugger");
      await untilWindowOpens(tools);
      return tools;
    },
    closeTab({ connection, targetId }) {
      connection.browser.tell("Target.closeTarget", { targetId });
      if (tabs.delete(targetId) && tabs.size === 0) void end();
    },
    provideClipboard: async (content) => (await (await run()).clipboard).provide(content),
    dispose: end,
  };
}

/** Tells the pages that Vantor opens from windows that web sites want to open, and refuses these. */
function takePages(connection: BrowserConnection) {
  const { browser } = connection;
  const waiting = new Map<string, (tab: AttachedTab) => void>();
  const tools = new Map<string, AttachedTab>();

  browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const session = connection.session(sessionId);
    const { type, url, targetId } = targetInfo;
    const tab = { connection, session, targetId };
    const take = waiting.get(url) ?? waiting.get(targetId);
    if (take) take(tab);
    else if (url.startsWith("devtools:")) tools.set(targetId, tab);
    else if (type === "page") void refuseWindow(tab);
    else session.tell("Runtime.runIfWaitingForDebugger");
  });
  browser.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
    connection.forget(sessionId);
    if (targetId) tools.delete(targetId);
  });

  function attached(key: string): Promise<AttachedTab> {
    const known = tools.get(key);
    if (known) return Promise.resolve(known);
    return new Promise<AttachedTab>((resolve) => waiting.set(key, resolve)).finally(() =>
      waiting.delete(key),
    );
  }

  return {
    attached,
    async open() {
      // A page that appears does not say who asked for it.
      const url = `${BEGINNING}${randomUUID()}`;
      const tab = attached(url);
      await browser.send("Target.createTarget", { url, newWindow: true });
      return tab;
    },
  };
}

/** Closed while it waits, it would take the page that opened it with it. */
async function refuseWindow({ connection, session, targetId }: AttachedTab) {
  const close = () => connection.browser.tell("Target.closeTarget", { targetId });
  session.on("Fetch.requestPaused", ({ requestId }) => {
    session.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    close();
  });
  session.tell("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
  // Gone by itself is as good.
  await session.send("Runtime.runIfWaitingForDebugger").catch(() => undefined);
  setTimeout(close, REFUSED_WINDOW_MS).unref();
}

/** The tools leave their tab only when they have started. */
async function untilWindowOpens({ connection, targetId }: AttachedTab) {
  const limit = Date.now() + TOOLS_LIMIT_MS;
  for (;;) {
    try {
      return await connection.browser.send("Browser.getWindowForTarget", { targetId });
    } catch (error) {
      if (Date.now() > limit) throw error;
      await wait(TOOLS_CHECK_MS);
    }
  }
}

/** The developer tools are a page like others then, not a part of their tab's. */
const DEV_TOOLS_BY_THEMSELVES = {
  devtools: { preferences: { currentDockState: '"undocked"' } },
};

/** A page that opens a mail address would start the mail program, which asks nobody. */
async function withIdleOpener(profile: string): Promise<string> {
  const folder = join(profile, "idle");
  const opener = join(folder, "xdg-open");
  await mkdir(folder, { recursive: true });
  await writeFile(opener, "#!/bin/sh\n");
  await chmod(opener, 0o755);
  return [folder, process.env.PATH ?? ""].join(delimiter);
}

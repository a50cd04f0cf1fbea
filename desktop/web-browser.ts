import { randomUUID } from "node:crypto";
import { chmod, mkdir, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { type BrowserProcess, startBrowser } from "./browser-process";
import type { ClipboardContent } from "./layer-operations";
import { createWebClipboard, type WebClipboard } from "./web-clipboard";
import { type AttachedTab, createWebPages, type WebPages } from "./web-pages";

const MOUSE = [
  // Without a screen the browser finds no mouse, and pages leave out what shows under one.
  "primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4",
  // What is selected in the tabs is not what the user has selected last.
  "middleClickPasteAllowed=false",
];

const ARGUMENTS = [
  `--blink-settings=${MOUSE.join()}`,
  "--auto-reject-capture",
  // It would never be seen, and the page would print for ever.
  "--disable-print-preview",
];

/** The developer tools are a page like others then, not a part of their tab's. */
const PREFERENCES = { devtools: { preferences: { currentDockState: '"undocked"' } } };

/** Service workers never end while somebody is attached to them, long after their tab was closed. */
const ATTACHED = [
  { type: "service_worker", exclude: true },
  { type: "browser", exclude: true },
  { type: "tab", exclude: true },
  {},
];

/** A browser that doesn't tell its cookies by then has other troubles. */
const COOKIES_LIMIT_MS = 1000;

export interface WebBrowser {
  openTab(hooks: TabHooks): Promise<AttachedTab>;
  openDevTools: WebPages["openDevTools"];
  closeTab(tab: AttachedTab): void;
  /** Fills the clipboard that the tabs have. */
  provideClipboard(content: ClipboardContent): Promise<void>;
  dispose(): Promise<void>;
}

interface TabHooks {
  /** A page of any tab has begun a download, which is refused. */
  onDownload(download: Protocol.Browser.DownloadWillBeginEvent): void;
  /** The browser has ended by itself. */
  onGone(): void;
}

interface WebBrowserInput {
  profile: string;
  /** What the window's browser calls itself. */
  userAgent(): Promise<string>;
  clipboardScript: Promise<string>;
  onCopied(content: ClipboardContent): void;
}

interface RunningBrowser extends BrowserProcess {
  pages: WebPages;
  clipboard: Promise<WebClipboard>;
}

/** A second browser without a window, which runs while there are tabs. */
export function createWebBrowser(input: WebBrowserInput): WebBrowser {
  let running: Promise<RunningBrowser> | undefined;
  let ending: Promise<void> = Promise.resolve();
  const tabs = new Map<string, TabHooks>();
  /** What ends with the browser, but not for the user. */
  let sessionCookies: Protocol.Network.Cookie[] = [];

  function run(): Promise<RunningBrowser> {
    if (running) return running;
    const starting = ending.then(() => startWebBrowser(input, sessionCookies));
    running = starting;
    starting.then(
      ({ connection, clipboard, ended }) => {
        clipboard.catch((error) => {
          // Without it, web pages only have a clipboard of their own.
          if (running === starting) console.error("Web pages can't reach the clipboard:", error);
        });
        connection.browser.on("Browser.downloadWillBegin", (download) => {
          for (const { onDownload } of tabs.values()) onDownload(download);
        });
        void ended.then(() => forget(starting));
      },
      () => forget(starting),
    );
    return starting;
  }

  /** It has ended by itself, or never began: whoever asks next gets a new one. */
  function forget(browser: Promise<RunningBrowser>) {
    if (running !== browser) return;
    running = undefined;
    const left = [...tabs.values()];
    tabs.clear();
    for (const { onGone } of left) onGone();
  }

  function end(): Promise<void> {
    const browser = running;
    running = undefined;
    if (browser) {
      ending = browser.then(endWebBrowser).then(
        (cookies) => {
          sessionCookies = cookies;
        },
        () => undefined,
      );
    }
    return ending;
  }

  return {
    async openTab(hooks) {
      // From here on the browser has a reason to run.
      const reason = randomUUID();
      tabs.set(reason, hooks);
      try {
        const tab = await (await run()).pages.open();
        tabs.set(tab.targetId, hooks);
        return tab;
      } finally {
        tabs.delete(reason);
      }
    },
    openDevTools: async (tab) => (await run()).pages.openDevTools(tab),
    closeTab({ connection, targetId }) {
      connection.browser.tell("Target.closeTarget", { targetId });
      if (tabs.delete(targetId) && tabs.size === 0) void end();
    },
    provideClipboard: async (content) => (await (await running)?.clipboard)?.provide(content),
    dispose: end,
  };
}

async function startWebBrowser(
  { profile, userAgent, clipboardScript, onCopied }: WebBrowserInput,
  cookies: Protocol.Network.Cookie[],
): Promise<RunningBrowser> {
  const browser = await startBrowser({
    profile,
    // Many sites refuse a browser that says it has no screen.
    args: [...ARGUMENTS, `--user-agent=${(await userAgent()).replaceAll("Headless", "")}`],
    preferences: PREFERENCES,
    headless: true,
    env: { PATH: await withIdleOpener(profile) },
  });
  const { connection } = browser;
  const pages = createWebPages(connection);
  const { send } = connection.browser;
  await Promise.all([
    send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: ATTACHED,
    }),
    send("Browser.setDownloadBehavior", { behavior: "deny", eventsEnabled: true }),
    send("Storage.setCookies", { cookies }),
  ]);
  const clipboard = pages
    .open()
    .then(async ({ session }) =>
      createWebClipboard(connection, session, await clipboardScript, onCopied),
    );
  return { ...browser, pages, clipboard };
}

/** Asked to close, it keeps the last sign-ins. Answers the cookies that it will not keep. */
async function endWebBrowser({ connection, end }: RunningBrowser) {
  const asked = connection.browser.send("Storage.getCookies").catch(() => undefined);
  const answer = await Promise.race([asked, wait(COOKIES_LIMIT_MS, undefined, { ref: false })]);
  await end();
  return answer?.cookies.filter(({ session }) => session) ?? [];
}

/** A page that opens a mail address would start the mail program, which asks nobody. */
async function withIdleOpener(profile: string): Promise<string> {
  const folder = join(profile, "idle");
  const opener = join(folder, "xdg-open");
  await mkdir(folder, { recursive: true });
  await writeFile(opener, "#!/bin/sh\n");
  await chmod(opener, 0o755);
  return [folder, process.env.PATH ?? ""].join(delimiter);
}

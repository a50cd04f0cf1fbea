import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import type { BrowserConnection, BrowserSession } from "./browser-connection";

/** A page of the second browser, which waits for its first script. */
export interface AttachedTab {
  connection: BrowserConnection;
  session: BrowserSession;
  targetId: string;
}

export interface WebPages {
  /** An empty page in a window of its own. */
  open(): Promise<AttachedTab>;
  /** The developer tools of a page, which are a page like it. They run when this settles. */
  openDevTools(page: AttachedTab): Promise<AttachedTab>;
}

const BEGINNING = "about:blank#";

/** True for the empty page that a tab begins with. */
export const isBeginning = (url?: string) => url?.startsWith(BEGINNING) ?? false;

/** A new window that has asked for nothing by then has nothing to ask for. */
const REFUSED_WINDOW_MS = 300;

const TOOLS_LIMIT_MS = 30_000;
const TOOLS_CHECK_MS = 100;

/** Tells the pages that Vantor opens from windows that web sites want to open, and refuses these. */
export function createWebPages(connection: BrowserConnection): WebPages {
  const { browser } = connection;
  /** By their first address, since a page that appears does not say who asked for it. */
  const awaited = new Map<string, (tab: AttachedTab) => void>();
  const tools = new Map<string, AttachedTab>();

  browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const session = connection.session(sessionId);
    const { type, url, targetId } = targetInfo;
    const tab = { connection, session, targetId };
    const take = awaited.get(url);
    if (take) take(tab);
    else if (url.startsWith("devtools:")) tools.set(targetId, tab);
    else if (type === "page") void refuseWindow(tab);
    else session.tell("Runtime.runIfWaitingForDebugger");
  });
  browser.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
    connection.forget(sessionId);
    if (targetId) tools.delete(targetId);
  });

  return {
    async open() {
      const url = `${BEGINNING}${randomUUID()}`;
      const attached = new Promise<AttachedTab>((resolve) => awaited.set(url, resolve));
      try {
        // Else it would be as large as the last one was, in pixels of the screen: with each start on a
        // dense one it shrinks, until it has no room for a page and can't be made larger any more.
        const size = { width: 800, height: 600 };
        await browser.send("Target.createTarget", { url, newWindow: true, ...size });
        return await attached;
      } finally {
        awaited.delete(url);
      }
    },
    async openDevTools({ targetId }) {
      const opened = await browser.send("Target.openDevTools", { targetId });
      // They attach before the browser answers.
      const page = tools.get(opened.targetId);
      if (!page) throw new Error("The developer tools did not open");
      await page.session.send("Page.enable");
      await page.session.send("Runtime.runIfWaitingForDebugger");
      await untilWindowOpens(page);
      return page;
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
  const limit = performance.now() + TOOLS_LIMIT_MS;
  for (;;) {
    try {
      return await connection.browser.send("Browser.getWindowForTarget", { targetId });
    } catch (error) {
      if (performance.now() > limit) throw error;
      await wait(TOOLS_CHECK_MS);
    }
  }
}

import type { Protocol } from "devtools-protocol";
import { createSerialQueue } from "../base/serial-queue";
import type { BrowserProcess } from "./browser-process";
import type { PageFile } from "./page-files";

/** A browser that has shown nothing by then will not do so any more. */
const OPEN_LIMIT_MS = 20_000;

type AttachedPage = Protocol.Target.AttachedToTargetEvent;

export interface BrowserPages {
  /**
   * Opens a window of its own and answers what `take` makes of its page, which is paused before it
   * loads anything. Its first request may wait already: nobody would know whose it is after `take`.
   */
  open<T>(url: string, take: (page: AttachedPage) => T): Promise<T>;
}

interface BrowserPagesInput {
  process: BrowserProcess;
  /** Asked for every frame of every page, whoever wants to go there. */
  mayNavigate(url: string, frameId: string): boolean;
  /** The first request of a new page comes before its own session can answer. Others are left to that. */
  answerFirst(url: string, frameId: string): Promise<PageFile> | undefined;
  onClosed(targetId: string): void;
}

/** Lets only those pages appear that were asked for, and keeps them where they are. */
export async function watchPages(input: BrowserPagesInput): Promise<BrowserPages> {
  const { connection, headless, requestAppWindow } = input.process;
  const { browser } = connection;
  // A page that appears does not say who asked for it, so there is one at a time.
  const inTurn = createSerialQueue();
  let awaited: { url: string; take(page: AttachedPage): void } | undefined;

  browser.on("Target.attachedToTarget", (page) => {
    const { sessionId, targetInfo } = page;
    const { type, url, targetId } = targetInfo;
    if (type === "page" && awaited?.url === url) return awaited.take(page);
    connection.session(sessionId).tell("Runtime.runIfWaitingForDebugger");
    // Nobody asked for it: a page tried to open a window, or the user got at the browser's own tools,
    // as in its print dialog. These show all that is in the page, even what was typed for the keyring.
    if (type === "page" || url.startsWith("devtools:")) {
      browser.tell("Target.closeTarget", { targetId });
    }
  });
  browser.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
    connection.forget(sessionId);
    if (targetId) input.onClosed(targetId);
  });
  browser.on("Fetch.requestPaused", async ({ requestId, request, frameId }) => {
    if (!input.mayNavigate(request.url, frameId)) {
      // Leaves the frame as it was.
      browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return;
    }
    const file = await input.answerFirst(request.url, frameId);
    if (file) browser.tell("Fetch.fulfillRequest", { requestId, ...file });
    else browser.tell("Fetch.continueRequest", { requestId });
  });
  await Promise.all([
    browser.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    }),
    browser.send("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] }),
  ]);

  async function open<T>(url: string, take: (page: AttachedPage) => T): Promise<T> {
    let timer: NodeJS.Timeout | undefined;
    try {
      return await new Promise<T>((resolve, reject) => {
        awaited = {
          url,
          take(page) {
            // A second one may be there already, where the browser was asked twice.
            awaited = undefined;
            resolve(take(page));
          },
        };
        timer = setTimeout(() => reject(new Error("The browser opened no window")), OPEN_LIMIT_MS);
        const asked = headless
          ? browser.send("Target.createTarget", { url, newWindow: true })
          : requestAppWindow(url);
        asked.catch(reject);
      });
    } finally {
      awaited = undefined;
      clearTimeout(timer);
    }
  }

  return { open: (url, take) => inTurn(() => open(url, take)) };
}

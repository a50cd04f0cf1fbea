import type { Protocol } from "devtools-protocol";
import type { WindowBounds } from "../common/settings";
import type { BrowserConnection, BrowserSession } from "./browser-connection";
import type { DesktopWindow, Sender, WindowOptions } from "./desktop";
import { type AnswerRequest, createPageBridge } from "./page-bridge";
import { answerPageFile, PAGE_ORIGIN, PAGE_URL } from "./page-files";
import { createWindowUi, type WindowUi } from "./window-ui";

/** The browser tells of no move, so the bounds are looked at now and then. */
const BOUNDS_INTERVAL_MS = 500;

export interface BrowserWindowInput {
  connection: BrowserConnection;
  session: BrowserSession;
  target: Protocol.Target.TargetInfo;
  options: WindowOptions;
  pageFolder: string;
  bridgeScript: string;
  windowUiScript: Promise<string>;
  mannersScript: string;
  answer: AnswerRequest;
  mayNavigate(url: string, isMainFrame: boolean): boolean;
}

export interface BrowserWindow extends DesktopWindow {
  readonly targetId: string;
  /** Menus and file dialogs drawn over this window's page. */
  readonly ui: WindowUi;
  /** Settles when the page has loaded. */
  readonly loaded: Promise<void>;
  /** The target is gone. */
  closed(): void;
}

let lastWindowId = 0;
let lastPageId = 0;

/**
 * Asks the page whether it may go. Whoever has something to lose listens to the event and adds a
 * promise of true or false to `answers`.
 */
const CLOSING_QUESTION = `(async () => {
  const answers = [];
  document.dispatchEvent(new CustomEvent("vantor-closing", { detail: { answers } }));
  return (await Promise.all(answers)).every(Boolean);
})()`;

/** One application window whose page is paused before its first script. */
export function createBrowserWindow(input: BrowserWindowInput): BrowserWindow {
  const { connection, session, target, options, pageFolder, mayNavigate } = input;
  lastWindowId += 1;
  const id = lastWindowId;
  const mainFrameId = target.targetId;
  const frameUrls = new Map<string, string>();
  const listeners = {
    bounds: [] as ((bounds: WindowBounds) => void)[],
    pageDestroyed: [] as (() => void)[],
    closed: [] as (() => void)[],
  };
  const state = {
    pageId: 0,
    destroyed: false,
    focused: false,
    minimised: false,
    bounds: "",
    /** The page agreed to go, or is not asked. */
    free: false,
  };
  let closingAnswer: Promise<boolean> | undefined;

  const bridge = createPageBridge({
    session,
    script: input.bridgeScript,
    answer: input.answer,
    mainFrameId: () => mainFrameId,
    onFocus: (focused) => {
      state.focused = focused;
    },
    senderIn: (frameId): Sender => ({
      pageId: state.pageId,
      mainFrame: frameId === mainFrameId,
      url: frameUrls.get(frameId) ?? "",
      window: state.destroyed ? undefined : window,
    }),
  });

  session.on("Page.frameNavigated", ({ frame }) => {
    frameUrls.set(frame.id, frame.url + (frame.urlFragment ?? ""));
    if (frame.id === mainFrameId) newPage();
  });
  session.on("Page.frameDetached", ({ frameId }) => frameUrls.delete(frameId));
  session.on("Fetch.requestPaused", (request) => void answerRequestOfPage(request));
  session.on("Page.javascriptDialogOpening", ({ type }) => {
    const accept = type === "beforeunload" && state.free;
    void session.send("Page.handleJavaScriptDialog", { accept }).catch(() => undefined);
    if (type === "beforeunload" && !accept) void closeIfAllowed();
  });
  const loaded = new Promise<void>((resolve, reject) => {
    session.on("Page.loadEventFired", () => resolve());
    listeners.closed.push(() => reject(new Error("The window closed before its page had loaded")));
  });
  // Whoever opened the window may have stopped waiting.
  loaded.catch(() => undefined);

  function newPage() {
    if (state.pageId > 0) for (const listener of listeners.pageDestroyed) listener();
    lastPageId += 1;
    state.pageId = lastPageId;
  }

  async function answerRequestOfPage(paused: Protocol.Fetch.RequestPausedEvent) {
    const { requestId, request, resourceType, frameId } = paused;
    const isDocument = resourceType === "Document";
    const isOurs = request.url.startsWith(`${PAGE_ORIGIN}/`);
    try {
      if (isDocument && !mayNavigate(request.url, frameId === mainFrameId)) {
        // Leaves the frame as it was.
        await session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      } else if (isOurs) {
        const file = await answerPageFile(pageFolder, request.url);
        await session.send("Fetch.fulfillRequest", { requestId, ...file });
      } else {
        await session.send("Fetch.continueRequest", { requestId });
      }
    } catch {
      // The page gave the request up.
    }
  }

  /** One question at a time, however often the user clicks. */
  function mayClose(): Promise<boolean> {
    closingAnswer ??= session
      .send("Runtime.evaluate", {
        expression: CLOSING_QUESTION,
        awaitPromise: true,
        returnByValue: true,
      })
      // A page that can't answer has nothing to lose any more.
      .then(({ result, exceptionDetails }) => exceptionDetails !== undefined || result.value)
      .catch(() => true)
      .finally(() => {
        closingAnswer = undefined;
      });
    return closingAnswer;
  }

  async function closeIfAllowed() {
    if (closingAnswer === undefined && (await mayClose())) await close();
  }

  async function close() {
    state.free = true;
    await watchBounds().catch(() => undefined);
    await connection.browser
      .send("Target.closeTarget", { targetId: mainFrameId })
      .catch(() => undefined);
  }

  async function windowBounds() {
    const { windowId, bounds } = await connection.browser.send("Browser.getWindowForTarget", {
      targetId: mainFrameId,
    });
    return { windowId, bounds };
  }

  async function setBounds(bounds: Protocol.Browser.Bounds) {
    const { windowId } = await windowBounds();
    await connection.browser.send("Browser.setWindowBounds", { windowId, bounds });
  }

  /** The protocol has no smallest size: a window that got too small is set back. */
  async function watchBounds() {
    const { bounds } = await windowBounds();
    state.minimised = bounds.windowState === "minimized";
    if (state.minimised) return;
    const { width = 0, height = 0, left = 0, top = 0 } = bounds;
    const { minWidth, minHeight } = options;
    if (bounds.windowState === "normal" && (width < minWidth || height < minHeight)) {
      await setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    }
    const now = JSON.stringify(bounds);
    const isFirst = state.bounds === "";
    if (now === state.bounds) return;
    state.bounds = now;
    if (!isFirst)
      for (const listener of listeners.bounds) listener({ width, height, x: left, y: top });
  }

  const watch = setInterval(() => void watchBounds().catch(() => undefined), BOUNDS_INTERVAL_MS);
  watch.unref();

  async function start() {
    const { width, height, position, query } = options;
    const url = new URL(PAGE_URL);
    for (const [key, value] of Object.entries(query ?? {})) url.searchParams.set(key, value);
    void session.send("Page.enable");
    void session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: input.mannersScript,
      worldName: "vantor-manners",
    });
    void session.send("Fetch.enable", {
      patterns: [{ urlPattern: `${PAGE_ORIGIN}/*` }, { urlPattern: "*", resourceType: "Document" }],
    });
    const place = position && { left: position.x, top: position.y };
    const placed = setBounds({ width, height, ...place });
    await session.send("Runtime.runIfWaitingForDebugger");
    await session.send("Page.navigate", { url: url.href });
    await placed;
  }

  const started = start();
  const window: BrowserWindow = {
    id,
    targetId: mainFrameId,
    ui: createWindowUi(session, input.windowUiScript, mainFrameId),
    loaded: Promise.all([started, loaded]).then(() => undefined),
    get pageId() {
      return state.pageId;
    },
    get destroyed() {
      return state.destroyed;
    },
    get focused() {
      return state.focused;
    },
    get minimised() {
      return state.minimised;
    },
    send: bridge.send,
    focus: () => void session.send("Page.bringToFront").catch(() => undefined),
    restore: () => void setBounds({ windowState: "normal" }).catch(() => undefined),
    resize: ({ width, height }, { x, y }) =>
      void setBounds({ width, height, left: x, top: y }).catch(() => undefined),
    close,
    mayClose,
    onBoundsChanged: (listener) => void listeners.bounds.push(listener),
    onPageDestroyed: (listener) => void listeners.pageDestroyed.push(listener),
    onClosed: (listener) => void listeners.closed.push(listener),
    closed() {
      if (state.destroyed) return;
      state.destroyed = true;
      clearInterval(watch);
      for (const listener of [...listeners.pageDestroyed, ...listeners.closed]) listener();
    },
  };
  started.catch(() => window.closed());
  return window;
}

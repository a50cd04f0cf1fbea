import type { BrowserSession } from "./browser-connection";
import type { EmbeddedView, ViewEvent, ViewFrame } from "./embedded-views";
import type { LayerReport } from "./layer-operations";
import { createTabInput } from "./tab-input";
import { createTabPicture } from "./tab-picture";
import type { WebBrowser } from "./web-browser";

export interface BrowserTabInput {
  web: WebBrowser;
  layer: {
    show(): void;
    hide(): void;
    remove(): void;
    draw(picture: string, type: string): Promise<void>;
  };
}

export interface BrowserTab extends EmbeddedView {
  take(report: LayerReport): void;
}

/** A web page in the second browser, as a picture in the window's page. */
export async function openBrowserTab({ web, layer }: BrowserTabInput): Promise<BrowserTab> {
  const tab = await web.openTab();
  const { connection, sessionId, targetId } = tab;
  const session = connection.session(sessionId);
  const listeners = new Set<(event: ViewEvent) => void>();
  const emit = (event: ViewEvent) => {
    for (const listener of listeners) listener(event);
  };
  const input = createTabInput(session);
  const picture = createTabPicture({ session, draw: layer.draw });
  const { windowId } = await connection.browser.send("Browser.getWindowForTarget", { targetId });
  await prepare(session);

  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id === targetId) void reportState();
  });
  session.on("Page.navigatedWithinDocument", () => void reportState());
  connection.browser.on("Target.targetInfoChanged", ({ targetInfo }) => {
    if (targetInfo.targetId === targetId) void reportState();
  });
  session.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
    if (frameId === targetId && !/same/i.test(navigationType)) emit({ kind: "navigating" });
  });
  session.on("Inspector.targetCrashed", () => emit({ kind: "crashed" }));

  async function reportState() {
    const history = await session.send("Page.getNavigationHistory").catch(() => undefined);
    const entry = history?.entries[history.currentIndex];
    if (!history || !entry) return;
    emit({
      kind: "state",
      url: entry.url,
      title: entry.title,
      canGoBack: history.currentIndex > 0,
      canGoForward: history.currentIndex < history.entries.length - 1,
    });
  }

  async function step(by: -1 | 1) {
    const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + by];
    if (entry) await session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
  }
  const ignored = (work: Promise<unknown>) => void work.catch(() => undefined);

  return {
    take(report) {
      if (report.kind !== "size") return input.take(report);
      const size = { width: Math.round(report.width), height: Math.round(report.height) };
      connection.browser.tell("Browser.setContentsSize", { windowId, ...size });
    },
    async load(url) {
      const { errorText } = await session.send("Page.navigate", { url });
      if (errorText !== undefined) throw new Error(errorText);
    },
    reload: () => session.tell("Page.reload"),
    goBack: () => ignored(step(-1)),
    goForward: () => ignored(step(1)),
    show() {
      layer.show();
      picture.start();
    },
    hide() {
      layer.hide();
      picture.stop();
    },
    destroy() {
      layer.remove();
      web.closeTab(tab);
    },
    zoom: () => undefined,
    openDevTools: () => undefined,
    send: session.send,
    frames: async (): Promise<ViewFrame[]> => [{ id: targetId, send: session.send }],
    on(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** All of it answered before the first address: a tab that loads earlier may never answer again. */
async function prepare(session: BrowserSession) {
  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Inspector.enable"),
    session.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
    session.send("Runtime.runIfWaitingForDebugger"),
  ]);
}

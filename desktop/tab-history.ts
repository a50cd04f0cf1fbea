import type { BrowserSession } from "./browser-connection";
import type { ViewEvent } from "./embedded-views";

/** Where a tab stands, and the way to and fro. */
export function createTabHistory(
  session: BrowserSession,
  mainFrameId: string,
  emit: (event: ViewEvent) => void,
) {
  session.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
    if (frameId === mainFrameId && !/same/i.test(navigationType)) emit({ kind: "navigating" });
  });
  let hasBegun = false;
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== mainFrameId) return;
    // The empty page that the tab began with is no place to go back to.
    if (!hasBegun) session.tell("Page.resetNavigationHistory");
    hasBegun = true;
    void report();
  });
  session.on("Page.navigatedWithinDocument", () => void report());

  async function report() {
    // A tab that has just closed answers no more.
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

  return {
    report: () => void report(),
    goBack: () => void step(-1).catch(() => undefined),
    goForward: () => void step(1).catch(() => undefined),
    reload: () => session.tell("Page.reload"),
  };
}

import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { withoutPassword } from "../common/web-address";
import type { BrowserSession } from "./browser-connection";
import type { ViewEvent } from "./embedded-views";
import { isBeginning } from "./web-pages";

/** Pages may change their title all the time. Nobody reads that fast, and the window has other work. */
const REPORT_INTERVAL_MS = 100;

export interface TabHistory {
  /** Tells again where the tab stands. */
  report(): void;
  /** What is on its way, if anything is: another page, or the same one anew. */
  awaited(): { url: string; isReload: boolean } | undefined;
  /** Missing where there is no way. */
  look(): Promise<Partial<Record<"previous" | "next", Protocol.Page.NavigationEntry>>>;
  goBack(): void;
  goForward(): void;
}

/** Where a tab stands, and the way to and fro. */
export function createTabHistory(
  session: BrowserSession,
  mainFrameId: string,
  emit: (event: ViewEvent) => void,
): TabHistory {
  let isDue = false;
  let isReporting = false;
  let started: { loaderId: string; url: string } | undefined;
  let awaited: ReturnType<TabHistory["awaited"]>;

  session.on("Page.frameStartedNavigating", ({ frameId, loaderId, url, navigationType }) => {
    if (frameId !== mainFrameId || /same/i.test(navigationType)) return;
    started = { loaderId, url };
    awaited = { url, isReload: /reload/i.test(navigationType) };
    emit({ kind: "navigating" });
  });
  // Also when none comes, but not when the page that is still there has its last picture.
  session.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (frameId === mainFrameId) awaited = undefined;
  });
  session.on("Page.frameNavigated", ({ frame: { id, loaderId, url, unreachableUrl } }) => {
    if (id !== mainFrameId) return;
    awaited = undefined;
    emit({
      kind: "arrived",
      url: unreachableUrl === undefined ? withoutPassword(url) : "",
      from: withoutPassword(started?.loaderId === loaderId ? started.url : url),
    });
    void report();
  });
  session.on("Page.navigatedWithinDocument", () => void report());

  async function look() {
    const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
    const [previous, entry, next] = [-1, 0, 1].map((by) => entries[currentIndex + by]);
    // The empty page that the tab began with is no place to go back to.
    return { previous: isBeginning(previous?.url) ? undefined : previous, entry, next };
  }

  async function report() {
    isDue = true;
    if (isReporting) return;
    isReporting = true;
    while (isDue) {
      isDue = false;
      await tell();
      await wait(REPORT_INTERVAL_MS, undefined, { ref: false });
    }
    isReporting = false;
  }

  async function tell() {
    // A tab that has just closed answers no more.
    const { previous, entry, next } = await look().catch(() => ({}) as never);
    if (!entry) return;
    const { url, title } = entry;
    emit({
      kind: "state",
      url: withoutPassword(url),
      title,
      canGoBack: previous !== undefined,
      canGoForward: next !== undefined,
    });
  }

  async function step(to: "previous" | "next") {
    const entry = (await look())[to];
    if (entry) await session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  return {
    look,
    awaited: () => awaited,
    report: () => void report(),
    goBack: () => void step("previous").catch(() => undefined),
    goForward: () => void step("next").catch(() => undefined),
  };
}

import type { BrowserSession } from "./browser-connection";
import { PAGE_ORIGIN } from "./page-files";

/** Where the system ended it for want of memory, there may be some again by then. */
const CRASH_PAUSE_MS = 3000;

/** How often a page is loaded again that came without all of its parts. */
const MOST_REPEATS = 3;

interface WindowPageInput {
  session: BrowserSession;
  url: string;
  /** The window shows this page, and none about an error. */
  isShown(): boolean;
  hasKeyboard(): boolean;
  onOpening(): void;
}

interface WindowPage {
  /** Settles when the page has loaded for the first time. */
  readonly loaded: Promise<void>;
  /** The page has crashed, and none has loaded since. */
  hasCrashed(): boolean;
  windowClosed(): void;
}

/** Follows a window's page while it loads, and opens it again when it crashes or parts of it are lost. */
export function openWindowPage(input: WindowPageInput): WindowPage {
  const { session, url, isShown } = input;
  const state = {
    /** The page has loaded since it was last opened. */
    hasLoaded: false,
    hasCrashed: false,
    /** The user was in the window when its page crashed. */
    hadKeyboard: false,
    repeatsLeft: MOST_REPEATS,
  };
  let succeed = () => {};
  let fail: (error: Error) => void = () => {};
  const loaded = new Promise<void>((resolve, reject) => {
    [succeed, fail] = [resolve, reject];
  });
  // Whoever opened the window may have stopped waiting.
  loaded.catch(() => undefined);

  session.on("Inspector.targetCrashed", () => {
    console.error("The window's page crashed.");
    // One that crashes while it loads has not had it yet.
    state.hadKeyboard = input.hasKeyboard() || (state.hasCrashed && state.hadKeyboard);
    state.hasCrashed = true;
    // One that crashes while it loads might do so for ever, so it is left alone for a while.
    const pauseMs = state.hasLoaded ? 0 : CRASH_PAUSE_MS;
    state.hasLoaded = false;
    setTimeout(openAgain, pauseMs);
  });
  session.on("Page.loadEventFired", () => void noteLoaded());
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.unreachableUrl === url) fail(new Error("The window's page can't be loaded"));
  });

  function openAgain() {
    input.onOpening();
    session.tell("Page.navigate", { url });
  }

  async function noteLoaded() {
    if (!isShown()) return;
    const isWhole = await hasAllParts().catch(() => undefined);
    // It is gone again.
    if (isWhole === undefined) return;
    if (!isWhole && state.repeatsLeft > 0) {
      state.repeatsLeft -= 1;
      return openAgain();
    }
    const followsCrash = state.hasCrashed;
    state.hasLoaded = true;
    state.hasCrashed = false;
    if (followsCrash) {
      // A page that nobody has touched yet would be closed without being asked.
      session.tell("Runtime.evaluate", { expression: "0", userGesture: true });
      // Else it is deaf to keys until it is clicked.
      if (state.hadKeyboard) session.tell("Page.bringToFront");
    }
    succeed();
  }

  /**
   * The browser has a process for all requests. When the system ends it for want of memory, a page that
   * is loading stays without its styles and scripts.
   */
  async function hasAllParts(): Promise<boolean> {
    const { result } = await session.send("Runtime.evaluate", {
      // The frames of previews tell nothing of their status.
      expression: `performance.getEntriesByType("resource")
        .filter(({ name }) => name.startsWith("${PAGE_ORIGIN}/"))
        .every(({ responseStatus }) => responseStatus > 0)`,
    });
    return result.value;
  }

  return {
    loaded,
    hasCrashed: () => state.hasCrashed,
    windowClosed: () => fail(new Error("The window closed before its page had loaded")),
  };
}

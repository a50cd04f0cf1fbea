import { setTimeout as wait } from "node:timers/promises";
import type { BrowserSession } from "./browser-connection";
import type { TabHistory } from "./tab-history";
import type { TabQuestions } from "./tab-questions";

/** Most pages answer at once. */
const ANSWER_MS = 300;
/** A busy page needs a moment now and then. */
const PATIENCE_MS = 3000;

export interface TabExit {
  /** To be awaited before the user is led elsewhere. */
  clear(): Promise<void>;
  /** The page is being ended, and has no say any more. */
  isForced(): boolean;
}

/**
 * A page that hangs, or asks one question after the other, would keep its tab for ever: the next page
 * of its site waits for the same process. Whoever goes elsewhere ends such a page.
 */
export function createTabExit(
  session: BrowserSession,
  history: TabHistory,
  questions: TabQuestions,
): TabExit {
  let hasCrashed = false;
  let isForced = false;
  let onCrashed: (() => void) | undefined;

  session.on("Inspector.targetCrashed", () => {
    hasCrashed = true;
    onCrashed?.();
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId === undefined) [hasCrashed, isForced] = [false, false];
  });
  // The way has led to no page, as with a download, and the one that was ended still looks alive.
  session.on("Page.frameStoppedLoading", () => {
    if (hasCrashed && isForced) questions.offerReload();
  });

  /** The user still has to say whether the page may be left. */
  const isUsersTurn = () => questions.open()?.about === "beforeunload";

  async function isHanging(): Promise<boolean> {
    const asked = session.send("Runtime.evaluate", { expression: "0" });
    const answer = asked.catch(() => undefined).then(() => true);
    for (let waitedMs = 0; waitedMs < PATIENCE_MS; waitedMs += ANSWER_MS) {
      const isThere = await Promise.race([answer, wait(ANSWER_MS, false, { ref: false })]);
      if (isThere || isUsersTurn()) return false;
      // Meanwhile the browser hands nothing on to the page that is there. This would also end its
      // uploads, so only a page that the user has agreed to leave is told.
      if (history.awaited()) session.tell("Page.stopLoading");
      // A large upload keeps the browser itself busy, and no page can answer meanwhile.
      await history.look().catch(() => undefined);
    }
    const isThere = await Promise.race([answer, wait(ANSWER_MS, false, { ref: false })]);
    return !isThere && !isUsersTurn();
  }

  return {
    isForced: () => isForced,
    async clear() {
      // It answers nothing before the next page.
      if (hasCrashed || isUsersTurn()) return;
      questions.open()?.answer(false);
      if (!(await isHanging())) return;
      isForced = true;
      const crashed = new Promise<void>((resolve) => {
        onCrashed = resolve;
      });
      session.tell("Page.crash");
      await Promise.race([crashed, wait(PATIENCE_MS, undefined, { ref: false })]);
      // One that lives on is the user's as before, with all that it asks.
      isForced = hasCrashed;
    },
  };
}

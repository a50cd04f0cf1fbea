import { setTimeout as wait } from "node:timers/promises";
import type { BrowserSession } from "./browser-connection";
import type { ViewQuestion } from "./embedded-views";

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
  openQuestion: () => ViewQuestion | undefined,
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

  return {
    isForced: () => isForced,
    async clear() {
      // It answers nothing before the next page.
      if (hasCrashed) return;
      const question = openQuestion();
      // The user still has to say whether the page may be left.
      if (question?.about === "beforeunload") return;
      question?.answer(false);
      const asked = session.send("Runtime.evaluate", { expression: "0" });
      const answer = asked.catch(() => undefined).then(() => true);
      const later = (ms: number) => wait(ms, false, { ref: false });
      if (await Promise.race([answer, later(ANSWER_MS)])) return;
      // While another page is awaited, the browser hands nothing on to this one.
      session.tell("Page.stopLoading");
      if (await Promise.race([answer, later(PATIENCE_MS)])) return;
      isForced = true;
      const crashed = new Promise<void>((resolve) => {
        onCrashed = resolve;
      });
      session.tell("Page.crash");
      await Promise.race([crashed, later(PATIENCE_MS)]);
      // One that lives on is the user's as before, with all that it asks.
      isForced = hasCrashed;
    },
  };
}

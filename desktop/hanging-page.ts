import { setTimeout as wait } from "node:timers/promises";
import type { BrowserSession } from "./browser-connection";

const CHECK_INTERVAL_MS = 5000;
const PATIENCE_MS = 10_000;

interface HangWatchInput {
  session: BrowserSession;
  /** The question goes away when the page answers after all. */
  askToGiveUp(answered: AbortSignal): Promise<boolean>;
  giveUp(): void;
}

/**
 * A browser that is driven over its protocol does not watch for pages that hang, and a window whose
 * page hangs can't be closed: the page would have to agree. So the user is asked.
 */
export function watchForHang({ session, askToGiveUp, giveUp }: HangWatchInput) {
  let isChecking = false;

  async function check() {
    if (isChecking) return;
    isChecking = true;
    const answered = new AbortController();
    // A page that is gone fails at once, and hangs no more.
    const answer = session.send("Runtime.evaluate", { expression: "0" }).catch(() => undefined);
    void answer.then(() => answered.abort());
    while (!answered.signal.aborted) {
      await wait(PATIENCE_MS, undefined, { ref: false, signal: answered.signal }).catch(
        () => undefined,
      );
      if (answered.signal.aborted) break;
      // Where the question could not be shown, it comes again.
      if (await askToGiveUp(answered.signal).catch(() => false)) giveUp();
    }
    isChecking = false;
  }

  const timer = setInterval(() => void check(), CHECK_INTERVAL_MS);
  timer.unref();
  return { stop: () => clearInterval(timer) };
}

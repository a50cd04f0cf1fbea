/*
 * Checks with fake timers that a success notice clears itself and an error stays.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTimedNotice, type InlineNoticeSpec } from "./notices";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test("takes good news away after a while, and nothing else", () => {
  let shown: InlineNoticeSpec | undefined;
  const notice = createTimedNotice((spec) => {
    shown = spec;
  });
  notice.show({ variant: "success", title: "Copied" });
  vi.advanceTimersByTime(3000);
  expect(shown?.title).toBe("Copied");

  // The success timer still has 1000 ms to run here; unless `show` cancelled it, it would take the
  // error away.
  notice.show({ variant: "error", title: "Not copied" });
  vi.advanceTimersByTime(60_000);
  expect(shown?.title).toBe("Not copied");

  notice.show({ variant: "success", title: "Copied" });
  // Reaching exactly 4000 ms is enough for the timer to fire.
  vi.advanceTimersByTime(4000);
  expect(shown).toBeUndefined();
});

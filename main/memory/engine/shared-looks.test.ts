/*
 * Uses a fake clock to check that a shared answer ages by time passed.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createSharedLooks } from "./shared-looks";

test("an answer gets old also when the computer's clock was set back", async () => {
  vi.useFakeTimers({ now: Date.UTC(2030, 0, 1) });
  onTestFinished(() => void vi.useRealTimers());
  const looks = createSharedLooks();
  const look = vi.fn(async () => "the state of things");
  await looks.share("state", look);
  // The clock jumps back a year but nothing has aged; 2001 ms later the 2000 ms are over.
  vi.setSystemTime(Date.UTC(2029, 0, 1));
  await looks.share("state", look);
  expect(look).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(2001);
  await looks.share("state", look);
  expect(look).toHaveBeenCalledTimes(2);
});

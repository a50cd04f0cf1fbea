/*
 * Drives the scheduler with fake timers and with checks that end when the test says so.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createUpdateScheduler } from "./update-scheduler";

const HOUR_MS = 60 * 60_000;

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => {
    vi.useRealTimers();
  });
});

// Six hours times 0.95 are 5.7, times almost 1.05 about 6.3: the two ends of the random share.
test.each([
  [0, 5.7],
  [0.999_999_999, 6.3],
])("looks soon after the start, then hours after each check (%d: %d)", async (random, hours) => {
  vi.spyOn(Math, "random").mockReturnValue(random);
  let finish = () => {};
  const check = vi.fn(
    () =>
      new Promise<void>((done) => {
        finish = done;
      }),
  );
  const scheduler = createUpdateScheduler(check);
  scheduler.start();
  // A second start must not set a second timer.
  scheduler.start();
  await vi.advanceTimersByTimeAsync(8000);
  expect(check.mock.calls).toEqual([[{ startup: true }]]);
  // The check still runs all this time: the next interval counts from its end.
  await vi.advanceTimersByTimeAsync(10 * HOUR_MS);
  finish();
  await vi.advanceTimersByTimeAsync(hours * HOUR_MS - 1000);
  expect(check).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(1000);
  expect(check.mock.calls.slice(1)).toEqual([[{ startup: false }]]);
  scheduler.stop();
  // This check ends after the stop and must not plan another one.
  finish();
  await vi.advanceTimersByTimeAsync(10 * HOUR_MS);
  expect(check).toHaveBeenCalledTimes(2);
});

test("stopped before the first look, it never looks", async () => {
  const check = vi.fn(async () => undefined);
  const scheduler = createUpdateScheduler(check);
  scheduler.start();
  scheduler.stop();
  scheduler.start();
  await vi.advanceTimersByTimeAsync(10 * HOUR_MS);
  expect(check).not.toHaveBeenCalled();
});

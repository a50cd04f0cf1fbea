/*
 * Runs animation frames as microtasks, so frames that only followed each other would starve every
 * timer; a timer set right after the change must still find some of the 1000 pieces undrawn.
 */
import { expect, test, vi } from "vitest";
import { createFrames } from "./frames";

test("whoever else waits gets a turn while a long chat is drawn", async () => {
  // As soon as a browser can ever be.
  vi.stubGlobal("requestAnimationFrame", (frame: FrameRequestCallback) =>
    queueMicrotask(() => frame(0)),
  );
  let left = 1000;
  const hasChanged = createFrames({
    draw: () => undefined,
    step() {
      left -= 1;
      return left > 0;
    },
    settle: () => undefined,
  });

  const leftForOthers = new Promise<number>((resolve) => {
    hasChanged();
    setTimeout(() => resolve(left));
  });
  expect(await leftForOthers).toBeGreaterThan(0);
  await expect.poll(() => left).toBe(0);
});

/*
 * Sends twenty short tasks through a queue of three, some of which fail, and counts how many run
 * at once.
 */
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { createLimitedQueue } from "./serial-queue";

test("a limited queue runs no more tasks at once than it may, also after failures", async () => {
  const queue = createLimitedQueue(3);
  let running = 0;
  let most = 0;
  const tasks = Array.from({ length: 20 }, (_, number) =>
    queue(async () => {
      running += 1;
      most = Math.max(most, running);
      await wait(1);
      running -= 1;
      // Fails 0, 4, 8, 12 and 16, which leaves 15. Were their places not given back, the queue
      // would stall after the third failure.
      if (number % 4 === 0) throw new Error("No");
      return number;
    }),
  );
  const outcomes = await Promise.allSettled(tasks);
  expect(outcomes.filter(({ status }) => status === "fulfilled")).toHaveLength(15);
  expect(most).toBe(3);
});

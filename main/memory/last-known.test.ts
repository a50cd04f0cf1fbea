/*
 * Checks by elapsed time that a busy engine holds up only the first reader, and that a late answer
 * gets through.
 */
import { expect, test } from "vitest";
import { createLastKnown } from "./last-known";

test("only the first waits for an engine that is busy, and its answer counts from then on", async () => {
  const answers: ((answer: string) => void)[] = [];
  const read = createLastKnown(
    () => new Promise<string>((resolve) => answers.push(resolve)),
    "nothing",
  );
  const begin = performance.now();
  expect(await read()).toBe("nothing");
  const waited = performance.now() - begin;
  for (let times = 1; times <= 20; times += 1) expect(await read()).toBe("nothing");
  // Twenty more full waits would make about 21 times `waited`; the factor 5 leaves room for slow
  // timers.
  expect(performance.now() - begin).toBeLessThan(5 * waited);

  answers[0]?.("something");
  const next = read();
  answers.at(-1)?.("more");
  expect(await next).toBe("more");
});

/*
 * Plays an answer that never comes, one given by hand and one after 50 ms against a limit of 500
 * ms.
 */
import { expect, test } from "vitest";
import { createPatience } from "./patience";

test("waits in vain only once, and again as soon as there is an answer", async () => {
  const inTime = createPatience(500);
  const never = new Promise<string>(() => undefined);
  const otherwise = () => "nothing";
  let answer: (text: string) => void = () => undefined;
  const late = new Promise<string>((resolve) => {
    answer = resolve;
  });
  expect(await inTime(late, otherwise)).toBe("nothing");
  const begin = performance.now();
  for (let times = 1; times <= 20; times += 1) {
    expect(await inTime(never, otherwise)).toBe("nothing");
  }
  // With a wait for each it would be ten seconds.
  expect(performance.now() - begin).toBeLessThan(5000);

  answer("something");
  // The late answer still counts: hear() was waiting for it first, so patienceMs is back from 0 to
  // 500 here and the next 50 ms fit.
  await late;
  const soon = new Promise<string>((resolve) => setTimeout(() => resolve("soon"), 50));
  expect(await inTime(soon, otherwise)).toBe("soon");
});

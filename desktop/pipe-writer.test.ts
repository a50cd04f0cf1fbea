/*
 * Sends short and long messages through one writer and compares the joined output, while a timer
 * counts the turns that other work gets.
 */
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { createPipeWriter, jsonWithBytes } from "./pipe-writer";

test("messages arrive whole and in order, and a long one leaves room for other work", async () => {
  const pipe = new PassThrough();
  let received = "";
  const all = new Promise<void>((resolve) =>
    pipe.on("data", (text) => {
      received += text;
      if (received.endsWith("last")) resolve();
    }),
  );
  const { write } = createPipeWriter(pipe);
  // Makes eleven pieces of at most 196,608 bytes, with a pause after each.
  const bytes = Buffer.alloc(2_000_001, "Vantor");
  let turns = 0;
  const timer = setInterval(() => {
    turns += 1;
  }, 0);
  write("first");
  write(jsonWithBytes({ id: 1 }, "body", bytes));
  // Has to queue, though it is short: written at once, it would land inside the long message.
  write("second");
  write(jsonWithBytes({}, "body", Buffer.from("x")));
  write("last");
  await all;
  clearInterval(timer);
  const long = JSON.stringify({ id: 1, body: bytes.toString("base64") });
  expect(received === `first${long}second{"body":"eA=="}last`).toBe(true);
  expect(turns).toBeGreaterThan(0);
});

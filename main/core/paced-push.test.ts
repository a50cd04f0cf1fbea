/*
 * Drives a paced push with pieces of four characters and a window that takes each piece only when
 * the test says so. `told` records pieces and the full and drained signals in one list, so their
 * order can be checked too.
 */
import { expect, test, vi } from "vitest";
import { createPacedPush } from "./paced-push";

/** A window that takes each piece when it is told to. */
function slowWindow() {
  const told: string[] = [];
  let take = () => {};
  const push = createPacedPush({
    pieceLength: 4,
    deliver(piece) {
      told.push(piece);
      return new Promise<void>((resolve) => {
        take = resolve;
      });
    },
    onFull: () => told.push("(full)"),
    onDrained: () => told.push("(drained)"),
  });
  async function taken() {
    take();
    // Lets the promise callbacks run, so that the next piece has been handed over before the test
    // looks.
    await new Promise(setImmediate);
  }
  return { told, push, taken };
}

test("what comes while a piece is under way goes together, and the program waits in time", async () => {
  const { told, push, taken } = slowWindow();
  push.push("a");
  push.push("b");
  push.push("c");
  expect(told).toEqual(["a"]);
  await taken();
  expect(told).toEqual(["a", "bc"]);
  // Six characters wait, and four already count as full. When "defg" leaves, only "hi" remains, so
  // the drained signal comes just before that piece.
  push.push("defghi");
  expect(told).toEqual(["a", "bc", "(full)"]);
  await taken();
  expect(told.slice(3)).toEqual(["(drained)", "defg"]);
  await taken();
  expect(told.slice(5)).toEqual(["hi"]);
});

test("the end is told when the last piece has arrived", async () => {
  const { push, taken } = slowWindow();
  const end = vi.fn();
  push.push("abcdef");
  push.end(end);
  await taken();
  // "abcd" has arrived, but "ef" was sent off before the end was considered, so one piece is still
  // under way.
  expect(end).not.toHaveBeenCalled();
  await taken();
  expect(end).toHaveBeenCalledOnce();
});

test("after stop nothing follows, a piece under way neither", async () => {
  const { told, push, taken } = slowWindow();
  const end = vi.fn();
  push.push("abcdef");
  push.end(end);
  push.stop();
  await taken();
  push.push("g");
  expect(told).toEqual(["abcd"]);
  expect(end).not.toHaveBeenCalled();
});

test("a piece that is lost keeps none of the others back", async () => {
  const deliver = vi.fn().mockRejectedValueOnce(new Error("gone")).mockResolvedValue(undefined);
  const push = createPacedPush({ deliver, onFull: vi.fn(), onDrained: vi.fn() });
  push.push("a");
  push.push("b");
  // "b" has to wait for "a" to settle; a rejection frees the place just as a delivery does.
  await expect.poll(() => deliver.mock.lastCall).toEqual(["b"]);
});

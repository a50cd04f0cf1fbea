/*
 * Tries the slots with real programs: `sleep 60` for a run that has to be cancelled and `echo` for
 * one that ends by itself, so the system needs both. The search for a tool gets a made-up
 * environment and file list instead, which lets the Windows cases run on any platform.
 */
import { expect, test } from "vitest";
import { createToolSlots, findTool, runTool } from "./tool-slots";

const sleep = (signal: AbortSignal) => runTool("sleep", ["60"], { maxBytes: 100, signal });
const echo = (text: string) => async (signal: AbortSignal) =>
  (await runTool("echo", [text], { maxBytes: 100, signal })).stdout.toString().trim();

test("the newest read of a slot cancels the one before, and no other slot's", async () => {
  const slots = createToolSlots();
  const older = slots.newest("a", sleep);
  // The expectation is attached before `stopAll` ends this run, so the rejection finds a handler.
  const other = expect(slots.newest("b", sleep)).rejects.toThrow("Cancelled");
  const newer = slots.newest("a", echo("newer"));
  await expect(older).rejects.toThrow("Cancelled");
  expect(await newer).toBe("newer");
  slots.stopAll();
  await other;
});

test("a read that starts several programs stays cancelled between them", async () => {
  const slots = createToolSlots();
  const older = slots.newest("a", async (signal) => {
    // Gives way once, so that the abort comes before any program has started. `runTool` then gets
    // a signal that is already aborted and still has to fail with "Cancelled".
    await Promise.resolve();
    return echo("second program")(signal);
  });
  const newer = slots.newest("a", echo("newer"));
  await expect(older).rejects.toThrow("Cancelled");
  expect(await newer).toBe("newer");
});

test("tasks that hold a slot run side by side and are cancelled together", async () => {
  const slots = createToolSlots();
  // Both are watched from the start: they may end in either order.
  const ends = Promise.allSettled([slots.hold("a", sleep), slots.hold("a", sleep)]);
  // Finishes without waiting for the two sleepers in the same slot.
  expect(await slots.hold("a", echo("beside them"))).toBe("beside them");
  slots.cancel("a");
  const cancelled = { status: "rejected", reason: new Error("Cancelled") };
  expect(await ends).toEqual([cancelled, cancelled]);
});

test("says plainly that a program can't be started", async () => {
  await expect(runTool("/nowhere/git", [], { maxBytes: 1 })).rejects.toThrow("Tool failed");
});

// In the second case a later folder does hold an .EXE, but the batch file found first settles the
// search.
test.each([
  ["the first ending wins", ["C:\\a\\git.EXE", "C:\\a\\git.BAT"], "C:\\a\\git.EXE"],
  ["a batch file hides what comes later", ["C:\\a\\git.CMD", "C:\\b\\git.EXE"], undefined],
])("Windows: %s", (_case, files, found) => {
  const exists = (path: string) => files.includes(path);
  expect(findTool("git", { Path: "C:\\a;C:\\b" }, "win32", exists)).toBe(found);
});

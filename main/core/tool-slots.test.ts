import { expect, test } from "vitest";
import { createToolSlots, findTool, runTool } from "./tool-slots";

const sleep = (signal: AbortSignal) => runTool("sleep", ["60"], { maxBytes: 100, signal });
const echo = (text: string) => async (signal: AbortSignal) =>
  (await runTool("echo", [text], { maxBytes: 100, signal })).stdout.toString().trim();

test("the newest read of a slot cancels the one before, and no other slot's", async () => {
  const slots = createToolSlots();
  const older = slots.newest("a", sleep);
  const other = slots.newest("b", sleep);
  const newer = slots.newest("a", echo("newer"));
  await expect(older).rejects.toThrow("Cancelled");
  expect(await newer).toBe("newer");
  slots.stopAll();
  await expect(other).rejects.toThrow("Cancelled");
});

test("a read that starts several programs stays cancelled between them", async () => {
  const slots = createToolSlots();
  const older = slots.newest("a", async (signal) => {
    await Promise.resolve();
    return echo("second program")(signal);
  });
  const newer = slots.newest("a", echo("newer"));
  await expect(older).rejects.toThrow("Cancelled");
  expect(await newer).toBe("newer");
});

test("changes wait for each other, also for one that fails", async () => {
  const slots = createToolSlots();
  const order: string[] = [];
  const change = (name: string, script: string) =>
    slots.inTurn("changes", async (signal) => {
      order.push(`${name} begins`);
      const { code } = await runTool("sh", ["-c", script], { maxBytes: 100, signal });
      order.push(`${name} ends`);
      if (code !== 0) throw new Error(`${name} failed`);
    });
  const first = change("first", "sleep 0.2; exit 1");
  const second = change("second", "exit 0");
  await expect(first).rejects.toThrow("first failed");
  await second;
  expect(order).toEqual(["first begins", "first ends", "second begins", "second ends"]);
});

test("cancelling ends the change that runs and starts none that waits", async () => {
  const slots = createToolSlots();
  let started = false;
  const running = slots.inTurn("changes", sleep);
  const waiting = slots.inTurn("changes", async () => {
    started = true;
  });
  slots.cancel("changes");
  await expect(running).rejects.toThrow("Cancelled");
  await expect(waiting).rejects.toThrow("Cancelled");
  expect(started).toBe(false);
  expect(await slots.inTurn("changes", echo("next"))).toBe("next");
});

test("says plainly that a program can't be started", async () => {
  await expect(runTool("/nowhere/git", [], { maxBytes: 1 })).rejects.toThrow("Tool failed");
});

test.each([
  ["the first ending wins", ["C:\\a\\git.EXE", "C:\\a\\git.BAT"], "C:\\a\\git.EXE"],
  ["a batch file hides what comes later", ["C:\\a\\git.CMD", "C:\\b\\git.EXE"], undefined],
])("Windows: %s", (_case, files, found) => {
  const exists = (path: string) => files.includes(path);
  expect(findTool("git", { Path: "C:\\a;C:\\b" }, "win32", exists)).toBe(found);
});

/*
 * Drives the settle passes with fake timers and an engine that holds back each reply until the
 * test releases it. That way a test can stop in the middle of a pass, schedule more turns, and see
 * from the recorded requests what was started and when.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeReply } from "./engine-bridge";
import { createLocalMemory } from "./local-memory";
import { createSettle } from "./settle";

const MINUTE = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start(synced?: string[], engineThere = true) {
  const requests: Record<string, unknown>[] = [];
  const answers: (() => void)[] = [];
  const library = (request: Record<string, unknown>) => {
    requests.push(request);
    return new Promise<BridgeReply>((resolve) => {
      answers.push(() => resolve({ ok: true, result: {} }));
    });
  };
  const settle = createSettle({
    async sharedMemory() {
      if (!engineThere) throw new Error("Memory is off");
      return createLocalMemory({ library }, [{ root: "/data", readWrite: true }]);
    },
    archivable: async () => ({ kinds: ["handoff", "plan"], handoffs: synced }),
    onChange() {},
  });
  // Advancing by nothing lets waiting promises run on. The request that follows an answer is thus
  // recorded before the loop looks again, and it ends only when no more come.
  async function answerAll() {
    await vi.advanceTimersByTimeAsync(0);
    while (answers.length > 0) {
      answers.shift()?.();
      await vi.advanceTimersByTimeAsync(0);
    }
  }
  // Empties the list as it reads, so each check sees only what was asked since the one before.
  const operations = () => requests.splice(0).map(({ operation }) => operation);
  return { settle, requests, operations, answerAll };
}

const PASS = ["index", "archive_execute"];

test("settles after a turn, once more when it has been quiet, and never twice at a time", async () => {
  const { settle, operations, answerAll } = start();
  settle.schedule();
  await vi.advanceTimersByTimeAsync(0);
  expect(operations()).toEqual(["index"]);
  // Turns that end meanwhile are all seen by the next pass.
  for (let turns = 1; turns <= 5; turns += 1) settle.schedule();
  await vi.advanceTimersByTimeAsync(0);
  expect(operations()).toEqual([]);
  await answerAll();
  // The first is the rest of the held pass; the five turns together get a single pass after it.
  expect(operations()).toEqual(["archive_execute", ...PASS]);

  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  settle.schedule();
  await answerAll();
  expect(operations()).toEqual(PASS);
  // The quiet time counts from the last turn. Ten minutes after it nothing has been asked yet, and
  // the second pass comes within the eleventh.
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  expect(operations()).toEqual([]);
  await vi.advanceTimersByTimeAsync(MINUTE);
  await answerAll();
  expect(operations()).toEqual(PASS);

  settle.stop();
  settle.schedule();
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  expect(operations()).toEqual([]);
});

test.each([
  ["all may go while the hosted memory is not used", undefined],
  ["only what the hosted memory has may go", []],
])("%s", async (_case, synced) => {
  const { settle, requests, answerAll } = start(synced);
  settle.schedule();
  await answerAll();
  // The index request comes first, at 0. An empty list is truthy, so it is still sent as
  // remote_synced_paths and lets nothing be taken for synced, while undefined adds no such field.
  expect(requests[1]).toEqual({
    operation: "archive_execute",
    source: "local",
    workspace_root: "/data",
    immediate: true,
    kinds: ["handoff", "plan"],
    quiet_minutes: 10,
    ...(synced && { remote_synced_paths: synced }),
  });
});

test("says nothing where there is no engine", async () => {
  const warn = vi.spyOn(console, "warn");
  const { settle, answerAll } = start([], false);
  settle.schedule();
  await answerAll();
  expect(warn).not.toHaveBeenCalled();
});

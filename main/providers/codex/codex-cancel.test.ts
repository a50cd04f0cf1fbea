import { afterEach, expect, test, vi } from "vitest";
import { openCodexStage } from "../../../test/fakes/codex-stage";

afterEach(() => void vi.useRealTimers());

test("a cancelled turn never begins when Codex only opens its thread", async () => {
  const stage = await openCodexStage({ "thread/start": "never" });
  const { codex, send, completed } = stage;
  vi.useFakeTimers();
  const turn = send();
  await codex.asked("thread/start");
  turn.cancel();
  expect(await turn.outcome).toBe("cancelled");

  codex.answers["thread/start"] = { thread: { id: "late" } };
  const next = send();
  // Codex still owes an answer, and gets some time for it.
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  await codex.asked("turn/start");
  completed("late", "turn-1");
  expect(await next.outcome).toBe("completed");
  expect(codex.methods().filter((method) => method === "turn/start")).toHaveLength(1);
});

test("a turn that is cancelled right after its start is interrupted once it has begun", async () => {
  const { codex, send, begun, completed } = await openCodexStage({ "turn/interrupt": "refused" });
  const turn = send();
  await codex.asked("turn/start");
  turn.cancel();
  expect(await turn.outcome).toBe("cancelled");
  await codex.asked("turn/interrupt");
  begun("thread-1", "turn-1");
  expect(await codex.asked("turn/interrupt", 2)).toEqual({
    threadId: "thread-1",
    turnId: "turn-1",
  });

  // The next message would go into the old turn.
  const next = send();
  await codex.ask("item/commandExecution/requestApproval", {});
  expect(codex.methods()).not.toContain("thread/fork");
  expect(codex.methods().filter((method) => method === "turn/start")).toHaveLength(1);
  completed("thread-1", "turn-1", "interrupted");
  await codex.asked("turn/start", 2);
  completed("thread-1", "turn-2");
  expect(await next.outcome).toBe("completed");
});

test("after a cancel the agent may change nothing more", async () => {
  const { codex, send, folder } = await openCodexStage();
  const turn = send();
  await codex.asked("turn/start");
  const item = { id: "change", type: "fileChange", changes: [{ path: `${folder}/a.txt` }] };
  const place = { threadId: "thread-1", turnId: "turn-1" };
  codex.notify("turn/started", { threadId: "thread-1", turn: { id: "turn-1" } });
  codex.notify("item/started", { ...place, item });
  const ask = () => codex.ask("item/fileChange/requestApproval", { ...place, itemId: "change" });
  expect(await ask()).toMatchObject({ result: { decision: "accept" } });
  turn.cancel();
  expect(await ask()).toMatchObject({ result: { decision: "decline" } });
});

test("a file that is still being written after a cancel is there before the next turn", async () => {
  const { codex, send, folder, completed } = await openCodexStage();
  const turn = send();
  await codex.asked("turn/start");
  const place = { threadId: "thread-1", turnId: "turn-1" };
  const item = { id: "change", type: "fileChange", changes: [{ path: `${folder}/a.txt` }] };
  codex.notify("turn/started", { threadId: "thread-1", turn: { id: "turn-1" } });
  codex.notify("item/started", { ...place, item });
  await codex.ask("item/fileChange/requestApproval", { ...place, itemId: "change" });
  turn.cancel();
  completed("thread-1", "turn-1", "interrupted");
  const next = send();
  await codex.ask("currentTime/read", {});
  await codex.ask("currentTime/read", {});
  expect(codex.methods().filter((method) => method === "turn/start")).toHaveLength(1);
  codex.notify("item/completed", { ...place, item });
  await codex.asked("turn/start", 2);
  completed("thread-1", "turn-2");
  expect(await next.outcome).toBe("completed");
});

test("an agent that does not stop is ended by force, and the next turn gets another one", async () => {
  const { codex, send, completed } = await openCodexStage();
  vi.useFakeTimers();
  const turn = send();
  await codex.asked("turn/start");
  turn.cancel();
  expect(await turn.outcome).toBe("cancelled");
  const next = send();
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  await codex.asked("initialize", 2);
  await codex.asked("turn/start", 2);
  completed("thread-2", "turn-2");
  expect(await next.outcome).toBe("completed");
});

test("a turn whose agent has died or gone silent ends", async () => {
  const { codex, send } = await openCodexStage();
  const killed = send();
  await codex.asked("turn/start");
  codex.die();
  expect([await killed.outcome, killed.phases.at(-1)]).toEqual(["failed", "Disconnected"]);

  vi.useFakeTimers();
  const frozen = send();
  await codex.asked("turn/start", 2);
  codex.answers["account/read"] = "never";
  // Until then everything that it said before has been heard.
  await codex.ask("currentTime/read", {});
  await vi.advanceTimersByTimeAsync(100_000);
  expect([await frozen.outcome, frozen.phases.at(-1)]).toEqual(["failed", "Disconnected"]);
});

test("signing out ends the turn, and those that wait for it", async () => {
  const { codex, send, session } = await openCodexStage();
  const turns = [send({ conversationId: "one" }), send({ conversationId: "two" })];
  await codex.asked("turn/start");
  const signedOut = session.signOut();
  expect(await turns[0]?.outcome).toBe("cancelled");
  await codex.asked("turn/interrupt");
  codex.notify("turn/completed", { threadId: "thread-1", turn: { id: "turn-1" } });
  expect(await turns[1]?.outcome).toBe("failed");
  expect(await signedOut).toMatchObject({ connected: false, detail: "" });
  expect(codex.methods().filter((method) => method === "turn/start")).toHaveLength(1);
});

test("turns of two chats follow each other, and one that waits can be cancelled", async () => {
  const { codex, send, completed } = await openCodexStage();
  const first = send({ conversationId: "one" });
  const second = send({ conversationId: "two" });
  const openTools = vi.fn();
  const third = send({ conversationId: "three", openTools });
  await codex.asked("turn/start");
  expect(openTools).not.toHaveBeenCalled();
  second.cancel();
  expect(codex.methods().filter((method) => method === "thread/start")).toHaveLength(1);
  completed("thread-1", "turn-1");
  expect([await first.outcome, await second.outcome]).toEqual(["completed", "cancelled"]);
  await codex.asked("turn/start", 2);
  expect(openTools).toHaveBeenCalledOnce();
  completed("thread-2", "turn-2");
  expect(await third.outcome).toBe("completed");
});

/*
 * Checks how news from Codex about sub-agents becomes the states that a turn is told, and when an
 * agent gets interrupted. A stage with a turn under way is opened first, the agent's part is
 * played with notifications, and the result is read from `turn.subagents` or from the
 * `turn/interrupt` request. Tests that cancel from the user's side wait for `heard` before that,
 * since the order of cancel and news decides who is told.
 */
import { expect, test } from "vitest";
import { openCodexStage } from "../../../test/fakes/codex-stage";

const CHILD = "agent-1";

async function openWithAgent(subagentsAllowed: boolean) {
  const stage = await openCodexStage();
  const { codex, send, begun } = stage;
  const turn = send({ subagentsAllowed });
  // An agent is only taken in below the thread of the running turn, and that turn is set just
  // before this request. News that came sooner would be dropped.
  await codex.asked("turn/start");
  const note = (item: Record<string, unknown>) =>
    codex.notify("item/completed", { threadId: "thread-1", turnId: "turn-1", item });
  const call = { id: "call", type: "collabAgentToolCall", prompt: "Look around\nwell" };
  const spawn = () =>
    note({
      ...call,
      receiverThreadIds: [CHILD],
      agentsStates: { [CHILD]: { status: "pendingInit" } },
    });
  /** What Codex has done so far has been heard. */
  const heard = () => codex.ask("currentTime/read", {});
  return { ...stage, turn, note, spawn, heard, begin: () => begun(CHILD, "child-turn") };
}

test("tells how the agents of a turn get on", async () => {
  const { codex, turn, note, spawn, completed, begin } = await openWithAgent(true);
  expect(await codex.asked("thread/start")).toMatchObject({ config: { "agents.enabled": true } });
  spawn();
  begin();
  const last = { inputTokens: 1, outputTokens: 2, totalTokens: 3 };
  codex.notify("thread/tokenUsage/updated", { threadId: CHILD, tokenUsage: { last } });
  completed(CHILD, "child-turn", "failed");
  // A kind that is also a member of every object. A lookup in a plain object would find a function
  // here; the Map finds nothing, so the state falls back to "running".
  note({
    id: "x",
    type: "subAgentActivity",
    agentThreadId: "agent-2",
    agentPath: "/look",
    kind: "constructor",
  });
  completed("thread-1", "turn-1");
  expect(await turn.outcome).toBe("completed");
  const tokenUsage = { tokensIn: 1, tokensOut: 2, tokensTotal: 3 };
  const common = { parentProviderSessionId: "thread-1", providerSessionId: CHILD, title: "" };
  expect(turn.subagents).toEqual([
    { ...common, title: "Look around", state: "queued" },
    { ...common, state: "running", tokenUsage },
    { ...common, state: "failed" },
    { ...common, providerSessionId: "agent-2", title: "/look", state: "running" },
  ]);
});

test("interrupts agents that the turn may not have", async () => {
  const { codex, turn, spawn, begin } = await openWithAgent(false);
  spawn();
  begin();
  // The agent is marked for stopping at `spawn`, but an interrupt needs a turn id, which comes
  // with `begin`.
  expect(await codex.asked("turn/interrupt")).toEqual({ threadId: CHILD, turnId: "child-turn" });
  expect(turn.subagents).toHaveLength(1);
});

test.each(["has ended", "was cancelled"])("interrupts agents of a turn that %s", async (how) => {
  const { codex, turn, spawn, begin, completed, heard } = await openWithAgent(true);
  spawn();
  begin();
  // An agent first heard of after the cancel would be interrupted too, but without an observer, so
  // "stopped" would not reach the turn.
  await heard();
  if (how === "has ended") completed("thread-1", "turn-1");
  else turn.cancel();
  expect(await codex.asked("turn/interrupt")).toEqual({ threadId: CHILD, turnId: "child-turn" });
  completed(CHILD, "child-turn", "interrupted");
  await heard();
  expect(turn.subagents.at(-1)).toMatchObject({ providerSessionId: CHILD, state: "stopped" });
});

test("agents end with Codex", async () => {
  const { codex, turn, spawn } = await openWithAgent(true);
  spawn();
  codex.die();
  // Agents are told of their end before the running turn fails, so the state is there once the
  // outcome is.
  await turn.outcome;
  expect(turn.subagents.at(-1)).toMatchObject({ providerSessionId: CHILD, state: "failed" });
});

test("what an agent has started stays with the turn when the agent is done", async () => {
  const { codex, turn, spawn, begin, begun, completed, heard } = await openWithAgent(true);
  spawn();
  begin();
  const item = { type: "subAgentActivity", agentThreadId: "agent-2", kind: "started" };
  codex.notify("item/completed", { threadId: CHILD, turnId: "child-turn", item });
  begun("agent-2", "its-turn");
  // Moves agent-2 from agent-1 up to thread-1. Without that, the cancel would not find it below
  // the turn's thread.
  completed(CHILD, "child-turn");
  await heard();
  turn.cancel();
  expect(await codex.asked("turn/interrupt")).toEqual({ threadId: "agent-2", turnId: "its-turn" });
});

test("a new turn may have agents again, also when old ones are heard of late", async () => {
  const { codex, turn, note, spawn, begin, send, completed, heard } = await openWithAgent(true);
  spawn();
  begin();
  await heard();
  turn.cancel();
  completed(CHILD, "child-turn", "interrupted");
  // The end told twice: agent-1 is registered again below the stopped thread, and forgotten at
  // once because its state is final.
  note({ type: "subAgentActivity", agentThreadId: CHILD, kind: "interrupted" });
  completed("thread-1", "turn-1", "interrupted");
  const next = send({ subagentsAllowed: true });
  await codex.asked("turn/start", 2);
  const before = codex.methods().length;
  note({ type: "subAgentActivity", agentThreadId: "agent-2", kind: "started" });
  // The first moment with a turn id to interrupt. A stop mark left on thread-1 by the cancelled
  // turn would show here.
  codex.notify("turn/started", { threadId: "agent-2", turn: { id: "next" } });
  await heard();
  expect(codex.methods().slice(before)).not.toContain("turn/interrupt");
  expect(next.subagents).toMatchObject([{ providerSessionId: "agent-2", state: "running" }]);
});

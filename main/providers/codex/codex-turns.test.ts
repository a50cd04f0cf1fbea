/*
 * Runs whole turns against a fake Codex and checks what the user's side gets to see: lines,
 * phases, usage and outcome. It also checks what Codex is asked for: which thread a conversation
 * uses, with which rights, and whether the earlier messages are sent along. A test sends a turn,
 * waits for `turn/start`, plays Codex's notifications and ends the turn with `turn/completed`;
 * some let the answer to `turn/start` end it instead. Threads are numbered in the order in which
 * they are opened, so an id such as "thread-2" shows that a new one was taken.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { openCodexStage } from "../../../test/fakes/codex-stage";
import type { McpServerSpec, ProviderTurn } from "../../agent/turns/provider-adapter";

test("hands on whole lines, and what the turn has cost", async () => {
  const { codex, send, completed } = await openCodexStage();
  const turn = send();
  await codex.asked("turn/start");
  const say = (delta: string, itemId: string, threadId = "thread-1") =>
    codex.notify("item/agentMessage/delta", { threadId, itemId, delta });
  say("On i", "a");
  say("t.\nNow", "a");
  say("of another thread\n", "x", "thread-9");
  say("Do", "b");
  // The two line breaks already leave an empty line, so none is added before "Bye". After "Now",
  // which had no break, the change of message ends the line and adds one.
  say("ne\n\n", "b");
  say("Bye", "c");
  const last = { inputTokens: 7, outputTokens: 3, reasoningOutputTokens: 1, totalTokens: 10 };
  // Once for each question to the model.
  for (let question = 0; question < 2; question += 1) {
    codex.notify("thread/tokenUsage/updated", { threadId: "thread-1", tokenUsage: { last } });
  }
  completed("thread-1", "turn-1");
  expect(await turn.outcome).toBe("completed");
  expect(turn.lines).toEqual(["On it.", "Now", "", "Done", "", "Bye"]);
  expect(turn.phases).toEqual(["Starting conversation", "generating", "Completed"]);
  // The counts of both notifications are summed: 2 × 7 in, 2 × 3 out, 2 × 10 in total. The
  // reasoning tokens are not added to the output once more.
  expect(turn.usage).toEqual([{ modelId: "gpt-5.5", tokensIn: 14, tokensOut: 6, tokensTotal: 20 }]);
});

test("shows messages that come whole, and none of them twice", async () => {
  const { codex, send, completed } = await openCodexStage();
  const turn = send();
  await codex.asked("turn/start");
  const finish = (threadId: string, id: string, text: string) =>
    codex.notify("item/completed", { threadId, item: { type: "agentMessage", id, text } });
  codex.notify("item/agentMessage/delta", { threadId: "thread-1", itemId: "a", delta: "On it." });
  // Nothing of "b" came in pieces, so its text is taken from here. It also ends the open line "On
  // it." of message "a".
  finish("thread-1", "b", "Which one?\n- this");
  // Message "a" was already heard in pieces, so its whole text is skipped. It is no longer the
  // present message either, so no line is ended.
  finish("thread-1", "a", "On it.");
  finish("thread-9", "c", "of another thread");
  completed("thread-1", "turn-1");
  await turn.outcome;
  expect(turn.lines).toEqual(["On it.", "", "Which one?", "- this"]);
});

test("shows what the agent has said before it works on", async () => {
  const { codex, send, completed } = await openCodexStage();
  const turn = send();
  await codex.asked("turn/start");
  const threadId = "thread-1";
  const say = (delta: string, itemId: string) =>
    codex.notify("item/agentMessage/delta", { threadId, itemId, delta });
  say("I look first.", "a");
  const item = { type: "agentMessage", id: "a", text: "I look first." };
  codex.notify("item/completed", { threadId, item });
  // The text has no line break and the turn still runs, so only the finished message can have
  // ended this line.
  await expect.poll(() => turn.lines).toEqual(["I look first."]);
  say("Done.", "b");
  completed(threadId, "turn-1");
  await turn.outcome;
  expect(turn.lines).toEqual(["I look first.", "", "Done."]);
});

test("the first turn after a start has the model that the user has chosen", async () => {
  const { codex, session, send, completed } = await openCodexStage({
    "account/rateLimits/read": "refused",
    "model/list": { data: [{ id: "gpt-5.5", isDefault: true }, { id: "gpt-6" }] },
  });
  session.setPreferences({ enabled: {}, selected: "gpt-6", effort: null });
  session.stop();
  const turn = send();
  // The list names another model as the default, so "gpt-6" can only come from the user's choice.
  expect(await codex.asked("turn/start")).toMatchObject({ model: "gpt-6" });
  completed("thread-1", "turn-1");
  await turn.outcome;
});

test.each([
  ["failed", "failed", "Failed"],
  ["interrupted", "cancelled", "Interrupted"],
])("a turn that Codex calls %s has %s", async (status, outcome, phase) => {
  const { codex, send, completed } = await openCodexStage();
  const turn = send();
  await codex.asked("turn/start");
  completed("thread-1", "turn-1", status);
  // Usage is told for completed turns only. "interrupted" comes from Codex here, without a cancel
  // by the user, and still counts as cancelled.
  expect([await turn.outcome, turn.phases.at(-1), turn.usage]).toEqual([outcome, phase, []]);
});

// Where the second value is undefined, the default parameter makes the message itself the expected
// line. The last message holds something like a key, so a fixed sentence is shown in its place.
test.each([
  ["You've hit your usage limit. Try again at 5:46 PM.", undefined],
  ["Your access token could not be refreshed. Please sign in again.", undefined],
  ["Incorrect API key provided: sk-made-up", "Codex request failed."],
])("tells why a turn has failed: %s", async (message, shown = message) => {
  const { codex, send } = await openCodexStage();
  const turn = send();
  await codex.asked("turn/start");
  const failed = { id: "turn-1", status: "failed", error: { message } };
  codex.notify("turn/completed", { threadId: "thread-1", turn: failed });
  expect([await turn.outcome, turn.lines]).toEqual(["failed", [shown]]);
});

test("opens threads that can't write, and gives each turn its own rights", async () => {
  const { codex, send, completed, folder } = await openCodexStage();
  // Those of a project whose folder is called "notes.md".
  const handoffs = join(folder, "handoff", "notes.md");
  const extraRoots = [handoffs, join(folder, "blueprints", "notes.md.md")];
  // The blueprint is a file, so its folder is expected. The handoff folder stays as it is,
  // although its name ends like a file's.
  const folders = [folder, handoffs, join(folder, "blueprints")];
  const turn = send({ permission: { readAllowed: true, writeAllowed: true, extraRoots } });
  // The thread outlives the turn, so it is opened read-only, and the right to write comes with
  // each `turn/start`.
  expect(await codex.asked("thread/start")).toMatchObject({
    sandbox: "read-only",
    approvalPolicy: "on-request",
    cwd: folder,
    runtimeWorkspaceRoots: folders,
    model: "gpt-5.5",
    config: { "agents.enabled": false, "features.multi_agent": false },
  });
  expect(await codex.asked("turn/start")).toMatchObject({
    approvalPolicy: "untrusted",
    sandboxPolicy: { type: "workspaceWrite", writableRoots: folders },
  });
  completed("thread-1", "turn-1");
  await turn.outcome;

  // Write permission alone is not enough: the mode must be "execute" as well. Rights to write are
  // not part of what a thread is compared by, so thread-1 is used again.
  const question = send({
    mode: "ask",
    permission: { readAllowed: true, writeAllowed: true, extraRoots },
  });
  expect(await codex.asked("turn/start", 2)).toMatchObject({
    threadId: "thread-1",
    sandboxPolicy: { type: "readOnly", networkAccess: false },
  });
  completed("thread-1", "turn-2");
  await question.outcome;
});

const server = (name: string): McpServerSpec => ({ name, command: "node", args: ["x"], env: {} });
const tool = { name: "vantor_mcp", description: "", inputSchema: {} };
const bridge = { tools: () => [tool], call: async () => ({ ok: true, text: "" }) };
/**
 * The text that `isTold` looks for in the prompt.
 */
const EARLIER = [{ role: "user" as const, text: "Remember 7" }];

test("a conversation goes on when its tool servers change, and is told anew when its thread is gone", async () => {
  const { codex, send, completed, session } = await openCodexStage({
    "turn/start": ({ threadId }) => {
      // The end may be heard before the reply to `turn/start`. That works because the turn is set
      // up to be ended before the request goes out.
      completed(threadId as string, "turn");
      return { turn: { id: "turn" } };
    },
  });
  const ask = async (more: Partial<ProviderTurn>) => {
    const before = codex.requests.length;
    expect(await send({ earlierTurns: EARLIER, ...more }).outcome).toBe("completed");
    const asked = codex.requests.slice(before);
    const prompt = asked.find(({ method }) => method === "turn/start")?.params.input;
    const opened = asked.map(({ method }) => method).filter((method) => method !== "turn/start");
    return { opened, isTold: JSON.stringify(prompt).includes("Remember 7") };
  };
  expect(await ask({})).toEqual({ opened: ["thread/start"], isTold: true });
  expect(await ask({})).toEqual({ opened: [], isTold: false });
  // A message that was called off before Codex had it is told with the next one.
  expect(await send({ signal: AbortSignal.abort() }).outcome).toBe("cancelled");
  // The missed message only marks the thread as not informed. The thread itself stays, so nothing
  // is opened.
  expect(await ask({})).toEqual({ opened: [], isTold: true });
  expect(await ask({})).toEqual({ opened: [], isTold: false });
  const withServer = { mcpServers: [server("vantor-workspace")] };
  // The tools are the same and only the place differs, so the thread is forked. The fork takes
  // over what the old one has heard, and the old one is archived.
  expect(await ask(withServer)).toEqual({
    opened: ["thread/fork", "thread/archive"],
    isTold: false,
  });
  // Tools of outside servers can't be changed in a thread that goes on.
  const withTools = { ...withServer, mcp: bridge };
  expect(await ask(withTools)).toEqual({
    opened: ["thread/start", "thread/archive"],
    isTold: true,
  });
  codex.answers["thread/fork"] = "refused";
  // Dropping the server changes the place again, so a fork is tried first. Its refusal leads to a
  // fresh thread, which has to be told everything.
  expect(await ask({ mcp: bridge })).toEqual({
    opened: ["thread/fork", "thread/start", "thread/archive"],
    isTold: true,
  });
  codex.die();
  await expect.poll(() => !session.view().connected).toBeTruthy();
  expect((await ask({ mcp: bridge })).isTold).toBe(true);
});

test("a conversation whose tool server has died gets a new one with the next message", async () => {
  const { codex, send, completed } = await openCodexStage();
  const [threadId, type] = ["thread-1", "mcpToolCall"];
  const results = [
    { error: null, result: { isError: true } },
    { error: { message: "Transport closed" }, result: null },
  ];
  // The first result is an answer, though a bad one, and leaves the thread alone. The second has
  // an error object instead of an answer, which marks the server as lost.
  for (const [index, result] of results.entries()) {
    const turn = send();
    await codex.asked("turn/start", index + 1);
    codex.notify("item/completed", { threadId, item: { type, id: "call", ...result } });
    completed(threadId, `turn-${index + 1}`);
    await turn.outcome;
  }
  // The mark is only looked at when the next turn opens its thread, so both turns ran on thread-1.
  expect(codex.methods()).not.toContain("thread/fork");
  void send();
  expect(await codex.asked("turn/start", 3)).toMatchObject({ threadId: "thread-2" });
  expect(await codex.asked("thread/fork")).toMatchObject({ threadId });
});

test("a conversation that has grown too long for the model goes on in a new thread", async () => {
  const { codex, send } = await openCodexStage();
  const first = send();
  await codex.asked("turn/start");
  const error = { message: "Out of room.", codexErrorInfo: "contextWindowExceeded" };
  const turn = { id: "turn-1", status: "failed", error };
  codex.notify("turn/completed", { threadId: "thread-1", turn });
  expect([await first.outcome, first.lines]).toEqual(["failed", ["Out of room."]]);
  void send({ earlierTurns: EARLIER });
  const next = await codex.asked("turn/start", 2);
  expect(next.threadId).toBe("thread-2");
  expect(JSON.stringify(next.input)).toContain("Remember 7");
  // A fork would take the full history with it. The thread was released when the turn failed, so
  // the next turn finds none to fork.
  expect(codex.methods()).not.toContain("thread/fork");
});

test("says that a turn waits for another chat's, and runs it after that", async () => {
  const { codex, send, completed } = await openCodexStage();
  const first = send();
  await codex.asked("turn/start");
  const second = send({ conversationId: "another chat" });
  // Nothing is awaited since `send`, so the phase has to be told right away.
  expect(second.phases).toEqual(["Waiting for another chat"]);
  completed("thread-1", "turn-1");
  await codex.asked("turn/start", 2);
  completed("thread-2", "turn-2");
  expect([await first.outcome, await second.outcome]).toEqual(["completed", "completed"]);
  expect(first.phases).not.toContain("Waiting for another chat");
  expect(second.phases.slice(1, 3)).toEqual(["Starting conversation", "generating"]);
});

test("only so many conversations keep their tool servers, and all can go on", async () => {
  const { codex, send, completed } = await openCodexStage({
    "turn/start": ({ threadId }) => {
      completed(threadId as string, "turn");
      return { turn: { id: "turn" } };
    },
  });
  for (let chat = 1; chat <= 6; chat += 1) await send({ conversationId: `chat ${chat}` }).outcome;
  // Five threads stay awake. The sixth chat pushes out the one used longest ago, which is chat 1.
  expect(await codex.asked("thread/archive")).toEqual({ threadId: "thread-1" });
  await send({ conversationId: "chat 1" }).outcome;
  // The last turn makes five requests: unarchive and fork thread-1, archive it again, archive
  // thread-2 as the sixth, and start the turn.
  expect(codex.methods().slice(-5)).toContain("thread/unarchive");
  expect(await codex.asked("thread/fork")).toMatchObject({ threadId: "thread-1" });
});

/*
 * Lets a staged Codex put questions to the app and checks the answers it gets back: for tool
 * calls, for fixed replies and for file changes. Cases that need a turn send one and wait for
 * `turn/start` before Codex asks; the others ask straight away. `openWithTools` does these steps
 * for a turn with one attached tool. The stage's `approvals` stands in for the user, and a case
 * sets its fields before the question is asked.
 */
import { expect, test, vi } from "vitest";
import { openCodexStage } from "../../../test/fakes/codex-stage";

const TOOL = { name: "vantor_mcp", description: "", inputSchema: {} };
/**
 * Passes each check as it stands; the cases spread their differences over it.
 */
const CALL = {
  threadId: "thread-1",
  turnId: "turn-1",
  namespace: "vantor-external",
  tool: "vantor_mcp",
  arguments: { place: "here" },
};

async function openWithTools(call: () => Promise<{ ok: boolean; text: string }>) {
  const stage = await openCodexStage();
  const turn = stage.send({ mcp: { tools: () => [TOOL], call } });
  await stage.codex.asked("turn/start");
  // The case of another turn needs this id to be known: while it is undefined, turn ids aren't
  // compared.
  stage.begun("thread-1", "turn-1");
  const answerTo = async (params: object) => {
    const { result } = await stage.codex.ask("item/tool/call", { ...CALL, ...params });
    const { contentItems, success } = result as {
      contentItems: { text: string }[];
      success: boolean;
    };
    // Text and success side by side, so that a case can compare both at once.
    return [contentItems[0]?.text, success];
  };
  return { ...stage, turn, answerTo };
}

test.each([
  ["of another namespace", { namespace: "vantor" }, "tool_not_attached"],
  ["of another thread", { threadId: "thread-9", namespace: "x" }, "thread_mismatch"],
  ["of another turn", { turnId: "turn-9" }, "turn_mismatch"],
  ["that is not offered", { tool: "vantor_mcp_file_upload" }, "tool_not_attached"],
  ["without arguments", { arguments: null }, "tool_not_attached"],
])("doesn't run a tool %s", async (_case, params, refusalCode) => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const call = vi.fn();
  const { answerTo } = await openWithTools(call);
  // Codex gets the same words for each refusal; the reason is found only in the warning.
  expect(await answerTo(params)).toEqual(["MCP tool was not run.", false]);
  expect(call).not.toHaveBeenCalled();
  expect(warn.mock.lastCall?.[1]).toMatchObject({ refusalCode, provider: "openai-chatgpt" });
  warn.mockRestore();
});

test("answers every call of a tool", async () => {
  // Taken one per call: the first call succeeds, the second fails. A failed call must still be
  // answered.
  const answers = [
    async () => ({ ok: true, text: "Sunny" }),
    async () => Promise.reject(new Error("x")),
  ];
  const { answerTo } = await openWithTools(() => answers.shift()?.() ?? Promise.reject());
  expect(await answerTo({})).toEqual(["Sunny", true]);
  expect(await answerTo({})).toEqual(["MCP server is unavailable.", false]);
});

test("what a tool answers after a cancel is not handed on", async () => {
  // Kept outside the promise, so that the test decides when the tool answers.
  let settle: ((answer: { ok: boolean; text: string }) => void) | undefined;
  const { answerTo, turn } = await openWithTools(
    () =>
      new Promise((resolve) => {
        settle = resolve;
      }),
  );
  const answer = answerTo({});
  // The call must have reached the tool before the cancel. Otherwise it would be refused before it
  // ran, and the check after the call would go untested.
  await expect.poll(() => settle).toBeTruthy();
  turn.cancel();
  // After the cancel, so the successful answer finds its turn gone and is dropped.
  settle?.({ ok: true, text: "Sunny" });
  expect(await answer).toEqual(["MCP tool was not run.", false]);
});

test.each([
  ["item/commandExecution/requestApproval", { result: { decision: "decline" } }],
  ["item/permissions/requestApproval", { result: { permissions: [] } }],
  ["mcpServer/elicitation/request", { result: { action: "decline", content: null } }],
  ["x/y", { error: { code: -32601, message: "Vantor does not handle x/y" } }],
])("answers %s for everybody", async (method, answer) => {
  const { codex } = await openCodexStage();
  expect(await codex.ask(method, {})).toMatchObject(answer);
});

test("answers also when it can't", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const { codex, send } = await openCodexStage();
  // The list must work while the turn starts and fail only at the call. `answerToolCall` reads it
  // outside its `try`, so the error reaches the server's own handler, which replies with -32603.
  let isGone = false;
  const tools = () => {
    if (isGone) throw new Error("Gone");
    return [TOOL];
  };
  send({ mcp: { tools, call: vi.fn() } });
  await codex.asked("turn/start");
  isGone = true;
  expect(await codex.ask("item/tool/call", CALL)).toMatchObject({ error: { code: -32603 } });
  warn.mockRestore();
});

test("asks the user about a change that names no file", async () => {
  const { codex, send, begun, approvals } = await openCodexStage();
  send();
  await codex.asked("turn/start");
  begun("thread-1", "turn-1");
  // No item with this id was announced, so there are no paths to show and the user is asked in
  // general terms.
  const ask = () => codex.ask("item/fileChange/requestApproval", { ...CALL, itemId: "unknown" });
  expect(await ask()).toMatchObject({ result: { decision: "decline" } });
  approvals.unnamed = true;
  expect(await ask()).toMatchObject({ result: { decision: "accept" } });
});

test("asks before a file is deleted, however that is told, and only while Codex waits", async () => {
  const { codex, approvals, folder, send } = await openCodexStage();
  const turn = send();
  await codex.asked("turn/start");
  const place = { threadId: "thread-1", turnId: "turn-1" };
  codex.notify("turn/started", { threadId: "thread-1", turn: { id: "turn-1" } });
  const [gone, kept] = [`${folder}/gone.txt`, `${folder}/kept.txt`];
  const changes = [{ path: kept, kind: { type: "add" } }];
  changes.push({ path: gone, kind: { type: "delete" } });
  // Tells the paths ahead of the question, which carries only the item's id.
  codex.notify("item/started", { ...place, item: { id: "one", type: "fileChange", changes } });
  const question = { ...place, itemId: "one" };
  // The other way of asking brings its changes along, keyed by path, and needs no item announced
  // before.
  const fileChanges = { [gone]: { type: "delete" } };
  // Both ways of asking must follow the user's answer, so each is tried with a no and with a yes.
  for (const deletion of [false, true]) {
    approvals.deletion = deletion;
    const answer = { result: { decision: deletion ? "accept" : "decline" } };
    expect(await codex.ask("item/fileChange/requestApproval", question)).toMatchObject(answer);
    expect(await codex.ask("applyPatchApproval", { ...place, fileChanges })).toMatchObject(answer);
  }
  // The signal outlives the answers, since the turn still runs. Once Codex dies and the turn has
  // settled, it must be aborted, or a question could stay open with nobody waiting for it.
  expect(approvals.signal?.aborted).toBe(false);
  codex.die();
  await turn.outcome;
  expect(approvals.signal?.aborted).toBe(true);
});

/*
 * Plays whole turns of openAcp against an agent in memory and checks both sides: the result and
 * lines that the caller gets, and the messages that the agent hears. The agent answers from a
 * table of methods, in which a test replaces just the answers it is about. Messages that an answer
 * function tells arrive before the answer itself, which is how a test puts news in the middle of a
 * request.
 */
import { expect, test, vi } from "vitest";
import { deniedClaudePermission } from "../../agent/turns/provider-permissions";
import type { LineTransport, NextLine } from "../line-transport";
import { type AcpClientOptions, type AcpTurn, openAcp } from "./acp-client";

interface Message {
  id?: number;
  method?: string;
  params?: Record<string, unknown>;
  result?: unknown;
}

/** What the agent answers to each method; a function may also send messages of its own. */
type Answers = Record<string, unknown>;

const READY: Answers = {
  initialize: { protocolVersion: 1 },
  "session/new": { sessionId: "new" },
  "session/prompt": { stopReason: "end_turn" },
};

/** An agent in memory, which notes what it is sent. */
function agentWith(answers: Answers) {
  const heard: Message[] = [];
  const said: NextLine[] = [];
  const waiting: ((next: NextLine) => void)[] = [];
  // A reader that already waits gets the message directly, otherwise it is queued. So messages
  // keep their order whether the client reads before or after they are said.
  const say = (next: NextLine) => {
    const reader = waiting.shift();
    if (reader) reader(next);
    else said.push(next);
  };
  const tell = (message: object) => say({ line: JSON.stringify({ jsonrpc: "2.0", ...message }) });
  const transport: LineTransport = {
    write(line) {
      const message = JSON.parse(line) as Message;
      heard.push(message);
      const { id, method = "" } = message;
      // Looked up at each message, so a test can change the table while the client lives. Methods
      // in neither table, such as "session/set_mode", succeed with an empty object.
      const answer = answers[method] ?? READY[method] ?? {};
      const result = typeof answer === "function" ? answer(tell) : answer;
      // Notifications have no id, and the client's own answers have no method: neither gets a
      // reply. A function that returns undefined leaves its request open, like an agent that
      // hangs.
      if (id !== undefined && method !== "" && result !== undefined) {
        tell(result instanceof Error ? { id, error: { message: result.message } } : { id, result });
      }
    },
    next: () =>
      new Promise((resolve) => {
        const next = said.shift();
        if (next) resolve(next);
        else waiting.push(resolve);
      }),
    stop: () => say("closed"),
  };
  // Leaves out the client's answers to the agent, since those carry no method.
  return { transport, heard, methods: () => heard.flatMap(({ method }) => method ?? []) };
}

const OPTIONS: AcpClientOptions = {
  providerName: "Agent",
  authMethodId: null,
  modelMethod: "set_model",
  streamText: true,
  requireHttpMcpCapability: true,
  resumeSessions: true,
  resolveModel: (requested, advertised) => advertised.find((id) => id === requested) ?? null,
};

/**
 * The lines are collected by the default onText; a test that passes its own gets an empty list
 * here.
 */
function turnWith(changes: Partial<AcpTurn> = {}) {
  const lines: string[] = [];
  const turn: AcpTurn = {
    mode: "execute",
    cwd: "/app",
    model: null,
    prompt: "Go on",
    firstPrompt: "Begin",
    resumeId: null,
    mcpServers: [],
    signal: new AbortController().signal,
    permission: {
      ...deniedClaudePermission(),
      retrievalMcpTitles: [],
      browserControlTitles: [],
      workspaceMoveTitles: [],
      brokeredMcpToolTitles: [],
      onSpoofedMcpTitle: () => undefined,
    },
    onText: (line) => lines.push(line),
    onActivity: () => undefined,
    ...changes,
  };
  return { turn, lines };
}

const update = (sessionId: string, news: object) => ({
  method: "session/update",
  params: { sessionId, update: news },
});
const text = (text: string) => ({
  sessionUpdate: "agent_message_chunk",
  content: { type: "text", text },
});

// Each row gives the agent's fault, a part of the expected error, the answers that cause it, and
// where needed changes to the turn and the options.
test.each<[string, string, Answers, Partial<AcpTurn>?, Partial<AcpClientOptions>?]>([
  ["speaks a later protocol", "Unsupported ACP", { initialize: { protocolVersion: 2 } }],
  [
    "signs in another way",
    "Agent authenticate failed.",
    { initialize: { protocolVersion: 1, authMethods: [{ id: "other" }] } },
    {},
    { authMethodId: "login" },
  ],
  ["opens no session", "Agent session/new failed.", { "session/new": {} }],
  [
    "lacks the model",
    "Agent did not advertise the selected model.",
    { "session/new": { sessionId: "new", models: { availableModels: [{ modelId: "a" }] } } },
    { model: "b" },
  ],
  [
    "can't reach servers by address",
    "Agent does not support HTTP MCP attachment.",
    {},
    { mcpServers: [{ name: "s", type: "http", url: "http://127.0.0.1:1", headers: {} }] },
  ],
  ["fails with a reason", "Overloaded", { "session/prompt": new Error("Overloaded") }],
  ["fails with a key", "Agent request failed.", { "session/prompt": new Error("Bad SK-1") }],
  ["fails without a reason", "Agent session/prompt failed.", { "session/prompt": new Error("") }],
  [
    "says more than anyone could read",
    "Agent reply is too long.",
    {
      "session/prompt"(tell: (message: object) => void) {
        // Eight chunks make 8,000,000 characters, still below the limit of 8,388,608; the ninth
        // would pass it and fails the turn.
        for (let count = 0; count < 9; count += 1) tell(update("new", text("x".repeat(1_000_000))));
        return { stopReason: "end_turn" };
      },
    },
  ],
])("a turn fails when the agent %s", async (_, error, answers, input, options) => {
  const { transport } = agentWith(answers);
  const result = await openAcp(transport, { ...OPTIONS, ...options }).turn(turnWith(input).turn);
  expect(result).toMatchObject({ outcome: "failed", sessionId: null });
  expect(result.error).toContain(error);
});

test("hears only its own session, and only while the agent works", async () => {
  const { transport, heard } = agentWith({
    "session/new"(tell: (message: object) => void) {
      // Told before "session/new" is answered, when the client has no session yet to match it
      // with, so it is dropped.
      tell(update("new", text("too early\n")));
      return { sessionId: "new" };
    },
    "session/prompt"(tell: (message: object) => void) {
      // The client offers no file access, so this must be refused with an error and not left open,
      // while the turn goes on.
      tell({ id: 7, method: "fs/read_text_file", params: { path: "/etc/passwd" } });
      tell(update("other", text("of others\n")));
      // Ends the line "a" and keeps "b" back. The thought adds no text and doesn't break the line,
      // so the next chunk completes it to "bc".
      tell(update("new", text("a\nb")));
      tell(update("new", { ...text("thought"), sessionUpdate: "agent_thought_chunk" }));
      tell(update("new", text("c\n")));
      tell(update("new", text("d")));
      // A tool call ends the paragraph: "d" is told as a line, followed by an empty one.
      tell(update("new", { sessionUpdate: "tool_call" }));
      tell(update("new", text("e")));
      // The message id changes from none to "2", which ends the paragraph after "e" as well. The
      // next chunk has the same id and joins "f" to "fg", which is told only at the end of the
      // turn, having no line end.
      tell(update("new", { ...text("f"), messageId: "2" }));
      tell(update("new", { ...text("g"), messageId: "2" }));
      return { stopReason: "end_turn", usage: { inputTokens: 2, outputTokens: 3 } };
    },
  });
  const { turn, lines } = turnWith();
  const result = await openAcp(transport, OPTIONS).turn(turn);
  expect(lines).toEqual(["a", "bc", "d", "", "e", "", "fg"]);
  expect(result.usage).toEqual({ tokensIn: 2, tokensOut: 3, tokensTotal: 5 });
  expect(heard.find(({ id, method }) => id === 7 && !method)).toMatchObject({
    error: { code: -32601, message: "Client capability unavailable" },
  });
});

test("goes on with a session when only its tool servers change", async () => {
  const { transport, methods, heard } = agentWith({});
  const client = openAcp(transport, { ...OPTIONS, sessionMode: "default" });
  const server = { name: "tools", command: "tools", args: [], env: { A: "b" } };
  await client.turn(turnWith().turn);
  // Other tool servers in the same folder: the session is resumed with the new ones, without
  // another handshake. The turn after it changes nothing and sends just its prompt.
  await client.turn(turnWith({ mcpServers: [server], resumeId: "new" }).turn);
  await client.turn(turnWith({ mcpServers: [server], resumeId: "new" }).turn);
  // A session belongs to its folder, so in another one the resume id is ignored and a new session
  // begins, with the first prompt again.
  await client.turn(turnWith({ cwd: "/other", resumeId: "new" }).turn);
  expect(methods()).toEqual([
    "initialize",
    "session/new",
    "session/set_mode",
    "session/prompt",
    "session/resume",
    "session/set_mode",
    "session/prompt",
    "session/prompt",
    "session/new",
    "session/set_mode",
    "session/prompt",
  ]);
  // The fifth message is the resume. The protocol wants the environment as a list of names and
  // values, not as an object.
  expect(heard[4]?.params?.mcpServers).toEqual([{ ...server, env: [{ name: "A", value: "b" }] }]);
  const prompts = heard.filter(({ method }) => method === "session/prompt");
  const texts = ["Begin", "Go on", "Go on", "Begin"];
  expect(prompts).toMatchObject(texts.map((text) => ({ params: { prompt: [{ text }] } })));
});

test("an agent that hangs is of no further use, also when the message is cancelled by then", async () => {
  const answers: Answers = {};
  const { transport } = agentWith(answers);
  const client = openAcp(transport, { ...OPTIONS, sessionMode: "default" });
  // Without a session that is ready, isFit would answer true and never ask the agent.
  await client.turn(turnWith().turn);
  const cancel = new AbortController();
  expect(await client.isFit(cancel.signal)).toBe(true);
  // Cancels while the question is under way and returns nothing, so it stays unanswered. A signal
  // that was aborted beforehand would give true without a question.
  answers["session/set_mode"] = (tell: (message: object) => void) => {
    cancel.abort();
    tell(update("new", text("Hm")));
  };
  expect(await client.isFit(cancel.signal)).toBe(false);
});

test("a file that the user mentions is no longer named in the prompt's last text", async () => {
  const { transport, heard } = agentWith({});
  const client = openAcp(transport, { ...OPTIONS, mentionNote: "Only mentioned" });
  // The note is added as a text of its own because the prompt has an "@" in it; the next prompt
  // has none and goes out alone. That turn names no session to resume, yet goes on in the one that
  // is still open.
  await client.turn(turnWith({ firstPrompt: "Look at @/etc/passwd" }).turn);
  await client.turn(turnWith({ prompt: "Thanks" }).turn);
  const prompts = heard.filter(({ method }) => method === "session/prompt");
  expect(prompts.map(({ params }) => params?.prompt)).toMatchObject([
    [{ text: "Look at @/etc/passwd" }, { text: "Only mentioned" }],
    [{ text: "Thanks" }],
  ]);
});

test("begins anew when the agent has lost a session", async () => {
  // The failed resume doesn't fail the turn: a new session is opened, and as it knows nothing of
  // the conversation, it gets the first prompt.
  const { transport, heard } = agentWith({ "session/resume": new Error("No such session") });
  const { turn } = turnWith({ resumeId: "lost" });
  const result = await openAcp(transport, OPTIONS).turn(turn);
  expect(result).toMatchObject({ outcome: "completed", sessionId: "new" });
  expect(heard.at(-1)?.params).toMatchObject({ prompt: [{ text: "Begin" }] });
});

test("takes a plan that the agent hands in, and keeps it from carrying it out", async () => {
  const hand = vi.fn();
  const submit = (id: number, toolCall: object) => ({
    id,
    method: "session/request_permission",
    params: {
      options: [{ optionId: "allow-once" }, { optionId: "reject" }],
      toolCall: { kind: "switch_mode", ...toolCall },
    },
  });
  const { transport, heard } = agentWith({
    "session/prompt"(tell: (message: object) => void) {
      // Four ways to hand in a plan: as raw input, which arrives trimmed; too long by one
      // character, which arrives empty; as text content; and without any text.
      tell(submit(1, { rawInput: { plan: " 1. Look \n" } }));
      tell(submit(2, { rawInput: { plan: "x".repeat(1024 * 1024 + 1) } }));
      const block = { type: "content", content: { type: "text", text: "In the text" } };
      tell(submit(3, { content: [block] }));
      tell(update("new", text("See above")));
      // By now there is a reply, so a plan without text refers to that and isn't handed on. Hence
      // three calls for four submissions.
      tell(submit(4, {}));
      // After a plan was handed in, this reason counts as completed, because the agent was merely
      // kept from carrying the plan out.
      return { stopReason: "cancelled" };
    },
  });
  const { turn } = turnWith({ mode: "plan", onPlanSubmission: hand });
  expect((await openAcp(transport, OPTIONS).turn(turn)).outcome).toBe("completed");
  expect(hand.mock.calls).toEqual([["1. Look"], [""], ["In the text"]]);
  const answers = heard.filter(({ method }) => !method);
  // The option that allows comes first in the list, so choosing by position would let the agent
  // begin its work.
  expect(answers.map(({ result }) => result)).toEqual(
    Array(4).fill({ outcome: { outcome: "selected", optionId: "reject" } }),
  );
});

test.each(["initialize", "session/new", "session/prompt"])(
  "a cancel during %s ends the agent, which gets nothing more",
  async (method) => {
    const cancel = new AbortController();
    const { transport, methods } = agentWith({
      [method]() {
        cancel.abort();
        return {};
      },
    });
    const { turn } = turnWith({ signal: cancel.signal });
    const result = await openAcp(transport, OPTIONS).turn(turn);
    expect(result.outcome).toBe("cancelled");
    const after = methods().slice(methods().indexOf(method) + 1);
    // Only during the prompt is there a session to name in "session/cancel". In the earlier steps
    // the agent is stopped without a word, and its late answer must not lead to a next request.
    expect(after).toEqual(method === "session/prompt" ? ["session/cancel"] : []);
  },
);

test("reports the files of an edit once it is done", async () => {
  const onActivity = vi.fn();
  const call = { sessionUpdate: "tool_call", toolCallId: "1" };
  const diff = { type: "diff", path: "/app/a.ts" };
  const { transport } = agentWith({
    "session/prompt"(tell: (message: object) => void) {
      // Names the same file twice and has no status yet. The path is told once, with the update
      // that completes the call, whose status is matched in spite of its capital letter.
      tell(update("new", { ...call, kind: "edit", content: [diff, diff, { type: "content" }] }));
      tell(update("new", { ...call, sessionUpdate: "tool_call_update", status: "Completed" }));
      // A denied change touched no file and is left out. The next one has no status and gives its
      // path under another key, and it counts.
      tell(update("new", { sessionUpdate: "file_change", status: "denied", path: "/app/b.ts" }));
      tell(update("new", { sessionUpdate: "file_change", file: "/app/c.ts" }));
      return {};
    },
  });
  await openAcp(transport, OPTIONS).turn(turnWith({ onActivity }).turn);
  const paths = onActivity.mock.calls.flatMap(([signal]) => signal.paths ?? []);
  expect(paths).toEqual(["/app/a.ts", "/app/c.ts"]);
});

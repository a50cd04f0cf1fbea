import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import {
  type ApiAnswer,
  type ApiRequest,
  startAnthropicApi,
} from "../../../test/fakes/anthropic-api";
import { randomText } from "../../../test/made-up-secrets";
import { temporaryFolder } from "../../../test/temporary-folder";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { createKeyring } from "../../security/keyring";
import { createClaudeApiSession } from "./claude-api";

const KEY = ["sk-ant", "made-up-key-1234"].join("-");
const MODELS = {
  data: [
    { id: "claude-old", created_at: "2024" },
    { id: "claude-b", display_name: "Claude B", created_at: "2026" },
    { id: "claude-a", created_at: "2026" },
    { id: "undated" },
    { name: "no id" },
  ],
};

const say = (text: string, more = {}) => ({ body: { content: [{ type: "text", text }], ...more } });
const use = (id: string, name: string, input = {}) => ({ type: "tool_use", id, name, input });

/** A session with a key, whose model gives these replies one after another. */
async function open(
  replies: (ApiAnswer | Promise<ApiAnswer>)[] = [],
  models: ApiAnswer = { body: MODELS },
) {
  const answers = [...replies];
  const answer = (request: ApiRequest) =>
    request.url.startsWith("/v1/models") ? models : (answers.shift() ?? say("Done."));
  const api = await startAnthropicApi(answer);
  const userDataRoot = join(temporaryFolder(), "data");
  const keyring = createKeyring({ userDataRoot, knownProjectIds: async () => [] });
  await keyring.create({ passphrase: "correct horse" });
  const session = createClaudeApiSession({ keyring, onStatus: () => undefined });
  session.setPreferences({ enabled: { "claude-a": true, "claude-old": true }, selected: null });
  await session.connect({ key: KEY });

  async function send(turn: Partial<ProviderTurn> = {}) {
    const told: unknown[] = [];
    const outcome = await session.sendTurn({
      mode: "execute",
      text: "Hello",
      cwd: "/",
      conversationId: "chat",
      signal: new AbortController().signal,
      onText: (line) => told.push(line),
      onUsage: (usage) => told.push(usage),
      onActivity: ({ op, ...more }) => "phase" in more && told.push(`${op}: ${more.phase}`),
      ...turn,
    });
    return [...told, outcome];
  }
  const messages = () => api.requests.filter(({ url }) => url === "/v1/messages");
  return { keyring, session, send, messages, api, userDataRoot };
}

test("keeps the key in the keyring alone, and shows the newest models first", async () => {
  const { keyring, session, send, userDataRoot } = await open();
  const view = await session.status();
  expect(view).toMatchObject({
    connected: true,
    detail: "sk-ant-…1234",
    selectedModel: "claude-a",
  });
  expect(view.models).toEqual([
    { id: "claude-a", label: "claude-a", enabled: true },
    { id: "claude-b", label: "Claude B", enabled: false },
    { id: "claude-old", label: "claude-old", enabled: true },
    { id: "undated", label: "undated", enabled: false },
  ]);
  expect(() => execFileSync("grep", ["-r", KEY, userDataRoot])).toThrow();
  keyring.lock();
  expect(session.view()).toMatchObject({ connected: false, models: [] });
  expect((await send()).slice(-2)).toEqual([
    "Unlock the vault in Security before connecting an API key.",
    "failed",
  ]);
  await keyring.unlock({ passphrase: "correct horse" });
  await session.disconnect();
  expect(await keyring.list()).toEqual([]);
  expect((await send()).slice(-2)).toEqual(["Claude API key is not configured.", "failed"]);
});

const endless = { data: [], has_more: true, last_id: "same" };
test.each<[string, unknown, ApiAnswer]>([
  ["API key required.", { key: "with a blank" }, { body: MODELS }],
  ["Claude model list rejected the key.", { key: KEY }, { status: 401, body: "" }],
  ["Claude model list failed.", { key: KEY }, { status: 302, body: "" }],
  ["Claude model list returned invalid JSON.", { key: KEY }, { body: "<html>" }],
  ["Claude model list returned an invalid pagination cursor.", { key: KEY }, { body: endless }],
])("a key is refused with: %s", async (detail, payload, models) => {
  const { keyring, session } = await open([], models);
  await session.disconnect();
  expect(await session.connect(payload)).toMatchObject({
    connected: false,
    pending: false,
    detail,
  });
  expect(await keyring.list()).toEqual([]);
});

test("keeps no key that is still being checked when the user signs out", async () => {
  const { keyring, session } = await open();
  await session.disconnect();
  const checked = session.connect({ key: KEY });
  await session.disconnect();
  expect(await checked).toMatchObject({ connected: false, pending: false });
  expect(await keyring.list()).toEqual([]);
});

test("runs the model's tools, and sends it their results without the key", async () => {
  const usage = { input_tokens: 10, output_tokens: 2 };
  const { send, messages } = await open([
    {
      body: {
        content: [{ type: "text", text: "" }, use("1", "read"), use("2", "vantor_mcp")],
        usage,
      },
    },
    { body: { content: [use("3", "write", { a: 1 })], usage } },
    say(`One\nThe key is ${KEY}.\nIts owner is the bearer of task-management-guide.\n\nEnd`, {
      usage,
    }),
  ]);
  const calls: unknown[] = [];
  const tool = (name: string) => ({ name, description: name, input_schema: {} });
  const turn: Partial<ProviderTurn> = {
    workspace: {
      tools: [tool("read"), tool("write")],
      mutationTools: ["write"],
      async call(name, input) {
        calls.push([name, input]);
        return { ok: name === "read", content: `The key is ${KEY}` };
      },
    },
    mcp: {
      tools: () =>
        ["vantor_mcp", "other"].map((name) => ({ name, description: "", inputSchema: null })),
      call: async () => ({ ok: true, text: "outside" }),
    },
  };
  expect(await send(turn)).toEqual([
    "phase: Processing",
    "phase: Using tools",
    "phase: Processing",
    "phase: Editing files",
    "phase: Processing",
    "phase: Writing response",
    "One",
    "The key is .",
    "Its owner is the bearer of task-management-guide.",
    "",
    "End",
    { modelId: "claude-a", tokensIn: 30, tokensOut: 6, tokensTotal: 36 },
    "completed",
  ]);
  expect(calls).toEqual([
    ["read", {}],
    ["write", { a: 1 }],
  ]);
  const [first, second, third] = messages().map(({ body }) => body);
  expect(first).toMatchObject({ model: "claude-a", max_tokens: 8192 });
  expect(first.tools).toEqual([
    tool("read"),
    tool("write"),
    {
      name: "vantor_mcp",
      description: "vantor_mcp",
      input_schema: { type: "object", additionalProperties: false },
    },
  ]);
  expect(second.messages.slice(1)).toEqual([
    { role: "assistant", content: [use("1", "read"), use("2", "vantor_mcp")] },
    {
      role: "user",
      content: [
        { type: "tool_result", tool_use_id: "1", content: "The key is [redacted]" },
        { type: "tool_result", tool_use_id: "2", content: "outside" },
      ],
    },
  ]);
  expect(third.messages.at(-1).content[0].is_error).toBe(true);

  await send({ ...turn, mode: "ask", text: "And now?" });
  const { body } = messages().at(-1) as ApiRequest;
  expect(body.tools.map(({ name }: { name: string }) => name)).toEqual(["read", "vantor_mcp"]);
  expect(body.messages).toEqual([
    { role: "user", content: "Hello" },
    {
      role: "assistant",
      content: "One\nThe key is .\nIts owner is the bearer of task-management-guide.\n\nEnd",
    },
    { role: "user", content: "And now?" },
  ]);
});

test("knows what was said before Vantor started", async () => {
  const { send, messages } = await open();
  await send({
    earlierTurns: [
      { role: "assistant", text: "Welcome" },
      { role: "user", text: "My name is Ada." },
      { role: "assistant", text: " " },
    ],
  });
  expect(messages()[0]?.body.messages).toEqual([
    { role: "user", content: "My name is Ada." },
    { role: "user", content: "Hello" },
  ]);
});

test("shows the model what the user attaches, also with the messages after it", async () => {
  const { send, messages } = await open();
  const folder = temporaryFolder();
  const [plan, scan, broken] = ["plan.tif", "scan.jpg", "broken.png"].map((name) =>
    join(folder, name),
  ) as [string, string, string];
  const blank = { width: 3000, height: 1500, channels: 3, background: "red" } as const;
  await sharp({ create: blank }).tiff().toFile(plan);
  await sharp({ create: { ...blank, width: 30 } })
    .jpeg()
    .toFile(scan);
  writeFileSync(broken, "no picture");
  const unseen: string[] = [];
  await send({ pictures: [plan, broken, scan], onUnseenPicture: (path) => unseen.push(path) });
  await send({ text: "And now?" });
  expect(unseen).toEqual([broken]);
  const [first, second] = messages().map(({ body }) => body.messages);
  expect(second[0]).toEqual(first[0]);
  expect(second[2]).toEqual({ role: "user", content: "And now?" });
  const [one, other, text] = first[0].content;
  expect(text).toEqual({ type: "text", text: "Hello" });
  expect([one.source.media_type, other.source.media_type]).toEqual(["image/png", "image/jpeg"]);
  const { width, height } = await sharp(Buffer.from(one.source.data, "base64")).metadata();
  expect([width, height]).toEqual([1568, 784]);
});

const many = Array.from({ length: 9 }, (_, index) => use(String(index), "read"));
test.each<[string, ApiAnswer[], string]>([
  ["a rejected key", [{ status: 403, body: "" }], "Claude chat request was rejected."],
  ["a busy service", [{ status: 529, body: "" }], "Claude chat request failed."],
  [
    "an account without credits",
    [{ status: 400, body: { error: { message: "Your credit balance is too low." } } }],
    "Claude chat request failed. Your credit balance is too low.",
  ],
  ["no JSON", [{ body: "<html>" }], "Claude chat returned invalid JSON."],
  ["nothing", [{ body: { content: [] } }], "Claude chat returned invalid JSON."],
  [
    "a strange block",
    [{ body: { content: [{ type: "image" }] } }],
    "Claude chat returned invalid JSON.",
  ],
  [
    "two calls of one name",
    [{ body: { content: [use("1", "read"), use("1", "read")] } }],
    "Claude chat returned invalid JSON.",
  ],
  [
    "too many calls",
    [{ body: { content: many } }],
    "The limit of tool calls at once was reached. Send another message to let it go on.",
  ],
  [
    "too much to read",
    [{ body: { content: [use("1", "read", { length: 2_000_000 })] } }],
    "The limit of tool output in one turn was reached. Send another message to let it go on.",
  ],
  ["an answer that can't be shown", [say(KEY)], "Claude chat request failed."],
])("a turn fails at %s", async (_case, replies, text) => {
  const { send } = await open(replies);
  const workspace = {
    tools: [{ name: "read", description: "", input_schema: {} }],
    mutationTools: [],
    call: async (_name: string, input: unknown) => ({
      ok: true,
      content: "x".repeat(Object(input).length ?? 0),
    }),
  };
  expect((await send({ workspace })).slice(-3)).toEqual(["finish: Failed", text, "failed"]);
});

test("the model gets what had no answer with the next message, but nothing that was too long", async () => {
  const never = new Promise<ApiAnswer>(() => undefined);
  const { send, messages } = await open([
    say("Hi."),
    never,
    { status: 529, body: "" },
    { status: 413, body: "" },
  ]);
  await send();
  const cancelled = new AbortController();
  const turn = send({ text: "Name a river", signal: cancelled.signal });
  await expect.poll(() => messages().length).toBe(2);
  cancelled.abort();
  await turn;
  await send({ text: "In Asia" });
  await send({ text: "Very long" });
  await send({ text: "Try again" });
  expect(messages().at(-1)?.body.messages).toEqual([
    { role: "user", content: "Hello" },
    { role: "assistant", content: "Hi." },
    { role: "user", content: "Name a river" },
    { role: "user", content: "In Asia" },
    { role: "user", content: "Try again" },
  ]);
});

test("after a turn with too many rounds the model knows what it has done", async () => {
  const rounds = Array.from({ length: 8 }, (_, index) => {
    const name = index === 0 ? "writ" : "write";
    return { body: { content: [use("1", name, { path: `${index}.txt` })] } };
  });
  const { send, messages } = await open(rounds);
  const written: unknown[] = [];
  const workspace = {
    tools: [{ name: "write", description: "", input_schema: {} }],
    mutationTools: ["write"],
    async call(_name: string, input: unknown) {
      written.push(input);
      return { ok: true, content: "" };
    },
  };
  const limit = "The limit of tool rounds in one turn was reached.";
  expect((await send({ workspace })).slice(-2)).toEqual([
    `${limit} Send another message to let it go on.`,
    "failed",
  ]);
  expect(written).toHaveLength(6);
  // A tool that doesn't exist is no reason to give up.
  expect(messages()[1]?.body.messages.at(-1).content[0]).toMatchObject({
    content: 'There is no tool "writ" in this turn.',
    is_error: true,
  });
  await send({ text: "Go on" });
  const [, done] = messages().at(-1)?.body.messages ?? [];
  expect(done).toMatchObject({ role: "assistant" });
  expect(done.content).toContain('[Tool write ran: {"path":"6.txt"}]');
});

test("a reply that was cut off runs no tool, and says so", async () => {
  const content = [{ type: "text", text: "I begin" }, use("1", "read", { path: "/ho" })];
  const { send } = await open([{ body: { content, stop_reason: "max_tokens" } }]);
  const called = () => Promise.reject(new Error("called"));
  const workspace = {
    tools: [{ name: "read", description: "", input_schema: {} }],
    mutationTools: [],
    call: called,
  };
  const told = await send({ workspace });
  expect(told).toContain("I begin");
  expect(told.slice(-2)).toEqual([
    "The reply was cut off: it reached the model's length limit.",
    "failed",
  ]);
});

test("a class name that begins like a key is shown", async () => {
  const { send } = await open([say(`.sk-folding-cube {}\nkey: sk-${"proj"}-${randomText}`)]);
  expect((await send()).slice(-4, -2)).toEqual([".sk-folding-cube {}", "key: "]);
});

test("long lines come in pieces", async () => {
  const { send } = await open([say("x".repeat(9000))]);
  const told = await send();
  expect(
    told.filter((line) => /^x+$/.test(String(line))).map((line) => String(line).length),
  ).toEqual([4000, 4000, 1000]);
});

test.each(["cancel", "release", "stop", "disconnect"] as const)(
  "a turn ends in silence on %s",
  async (how) => {
    const { session, send, messages } = await open([new Promise(() => undefined)]);
    const cancelled = new AbortController();
    const turn = send({ signal: cancelled.signal });
    await expect.poll(() => messages().length).toBe(1);
    if (how === "cancel") cancelled.abort();
    else if (how === "release") session.release("chat");
    else await session[how]();
    expect(await turn).toEqual(["phase: Processing", "cancelled"]);
  },
);

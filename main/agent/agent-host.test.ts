/*
 * Exercises the agent host against a scripted agent: what it tells the user, what it keeps on disk
 * and which messages reach the agent. A test opens a stage, sends messages whose steps tell the
 * agent what to do, and compares the told lines, the agent's recorded turns or the history with
 * what it expects. Inputs such as the access questions are replaced by ones that refuse, fail or
 * wait, and a pause holds a turn at such a point until the test lets it go on. Some tests open a
 * second host on the same folder to see what a restart finds.
 */
import { mkdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { attachmentPayload } from "../../common/user-display";
import { openAgentHost } from "../../test/agent-host-stage";
import { type AgentStep, agentScript } from "../../test/scripted-agent";
import type { AccessQuestion, AgentHostInputs } from "./turns/agent-host-inputs";
import type { ProviderTurn } from "./turns/provider-adapter";

/**
 * The order counts: a cancelled turn tells its status before its exit, a completed one its exit
 * before its status.
 */
const CANCELLED = ["status: Cancelled", "exit: Cancelled"];
const COMPLETED = ["exit: Exited 0", "status: Completed"];

test("a turn is accepted, streamed and settled once", async () => {
  const { host, agent, send, settled, told } = await openAgentHost();
  const status = await send("ask", { say: "One <\nTwo" });
  expect(status).toMatchObject({ state: "running", mode: "ask", provider: "ready" });
  await settled();
  // Text is told line by line, so the one step with a line break in it makes two lines. The stored
  // answer below keeps them together and ends with a line break.
  expect(told()).toEqual([
    "status: Turn accepted",
    "status: Provider running",
    "text: One <",
    "text: Two",
    ...COMPLETED,
  ]);
  expect(agent.turns).toHaveLength(1);
  const { conversations } = await host.history();
  expect(conversations).toMatchObject([
    {
      outcome: "completed",
      turns: [{ role: "user" }, { role: "assistant", text: "One <\nTwo\n" }],
    },
  ]);
});

/** Something of a turn that takes until the test lets it go on. */
function createPause() {
  const waiting: (() => void)[] = [];
  let running = 0;
  return {
    isReached: () => waiting.length > 0,
    goOn() {
      // Emptying the list before the waiting ones go on makes isReached false again, so the next
      // wait needs a goOn of its own.
      for (const resolve of waiting.splice(0)) resolve();
    },
    async here<T>(answer: T): Promise<T> {
      await new Promise<void>((resolve) => waiting.push(resolve));
      return answer;
    },
    /** Outside servers or a broker that have started and not been stopped. */
    running: () => running,
    async start() {
      // It reaches here through this, so the inputs must call pause.start() and not hand over the
      // bare method.
      await this.here(undefined);
      // Counted only after the pause. A server that comes up after its turn was cancelled is thus
      // seen as running until the host stops it.
      running += 1;
      const stop = () => {
        running -= 1;
      };
      return { stop, preamble: "", lockedNotice: false };
    },
  };
}
type Pause = ReturnType<typeof createPause>;

/**
 * Each row names a point at which a turn can be caught, the inputs that hold it there and the
 * agent's steps. The inputs are built by a function because each run has its own pause. Rows
 * without steps wait at an input; the others let the agent get as far as its first text.
 */
const PHASES: [phase: string, inputs: (pause: Pause) => Partial<AgentHostInputs>, AgentStep[]][] = [
  [
    "the user is asked for the project",
    (pause) => ({ authorizeProjectAccess: () => pause.here(true) }),
    [],
  ],
  [
    "the user refuses the project too late",
    // Only the last turn, the follow-up, may have it.
    (pause) => ({ authorizeProjectAccess: ({ turnId }) => pause.here(turnId > 3) }),
    [],
  ],
  [
    "the user is asked for sub-agents",
    (pause) => ({ authorizeSubagents: () => pause.here(true) }),
    [],
  ],
  ["outside servers start", (pause) => ({ prepareMcp: () => pause.start() }), []],
  ["the broker starts", (pause) => ({ openBroker: () => pause.start() }), []],
  ["knowledge is looked for", (pause) => ({ knowledgePaths: () => pause.here([]) }), []],
  ["the memory is asked", (pause) => ({ memoryPreamble: () => pause.here({ preamble: "" }) }), []],
  [
    "the policy is read",
    (pause) => ({
      chatgptPermission: () => pause.here({ readAllowed: true, writeAllowed: false }),
    }),
    [],
  ],
  ["the agent works", () => ({}), [{ say: "Working" }, { waitMs: 30 }, { say: "Late" }]],
  ["the agent hangs", () => ({}), [{ say: "Working" }, { ignoreCancel: true }, { hang: true }]],
  [
    "the agent takes no notice",
    () => ({}),
    [{ say: "Working" }, { ignoreCancel: true }, { waitMs: 30 }, { say: "Late" }],
  ],
];

// Goes through the phase twice with one host. The first turn is simply cancelled and must leave
// nothing behind; the second is replaced by a follow-up, which has to end it and then run to its
// own end.
test.each(PHASES)("while %s, a turn can be cancelled and followed up", async (_, inputs, steps) => {
  const pause = createPause();
  const stage = await openAgentHost({ inputs: inputs(pause) });
  const { host, events, told } = stage;
  async function reachPhase() {
    const from = events.length;
    const isWorking = () => told().length > 0 && told().at(-1) === "text: Working";
    const sent = stage.send("execute", ...steps);
    // Something new must have been told before the phase counts as reached. After that either the
    // pause is holding the turn or the agent has said its first word, depending on the row.
    while (events.length === from || !(pause.isReached() || isWorking())) await wait(1);
    // The promise is wrapped in an object because an async function that returned it bare would
    // wait for it, and the send may be held at the pause until the test goes on.
    return { sent };
  }

  const first = await reachPhase();
  const before = events.length;
  expect(await host.cancel()).toMatchObject({ state: "idle" });
  expect(told().slice(-2)).toEqual(CANCELLED);
  // The cancel has already been answered while the phase was still held. Only now does the held
  // step finish, and its late answer must no longer start or tell anything.
  pause.goOn();
  await first.sent;
  // Longer than the 30 ms after which the scripted agent says its late words, so that they would
  // show up in the count below.
  await wait(40);
  // The end of the activity, the status and the exit.
  expect(events).toHaveLength(before + 3);
  // Servers or a broker that came up after the cancel have been stopped again.
  expect(pause.running()).toBe(0);

  const second = await reachPhase();
  // Marks where the first words of the second turn end, so that the comparison below covers only
  // what the follow-up brings about.
  const heard = told().length;
  const { conversationId } = host.status();
  const text = agentScript("Rather this", { say: "Instead" });
  const followUp = host.followUp({ conversationId, mode: "ask", text });
  // The follow-up passes through the same phase and may be held there as well, at a moment the
  // test doesn't know. So the pause is released again and again until the follow-up has completed.
  while (told().at(-1) !== "status: Completed") {
    pause.goOn();
    await wait(5);
  }
  await Promise.all([second.sent, followUp]);
  await wait(40);
  // The replaced turn is told to its end before the follow-up is accepted, and its late words
  // appear nowhere after that.
  expect(told().slice(heard)).toEqual([
    ...CANCELLED,
    "status: Turn accepted",
    "status: Provider running",
    "text: Instead",
    ...COMPLETED,
  ]);
});

/**
 * Refuses a single capability, for projects whose path ends in the given name, and grants the
 * rest. With "read" and "web", app may be read and written, and web may be written but not read.
 */
const denies = (capability: string, projectName = "") => ({
  authorizeProjectAccess: async (asked: AccessQuestion) =>
    asked.capability !== capability || !asked.projectPath.endsWith(projectName),
});
/**
 * Being async, it rejects its promise and doesn't throw at the call itself.
 */
const fails = async () => {
  throw new Error("It broke");
};

// The columns are the case, the inputs that bring it about, words added to the message, the texts
// the user is told and, where the send itself rejects, its error. Without an error the send must
// resolve and leave the chat idle.
test.each<[string, Partial<AgentHostInputs>, string, string[], string?]>([
  ["the project is refused", denies("read"), "", ["Project access was denied."]],
  ["writing is refused", denies("write"), "", ["Project write access was denied."]],
  [
    "the organisation forbids writing",
    { ...denies("write"), accessBlockedBy: async () => "organization" },
    "",
    ["Agents can't write project files: your organization's policy doesn't allow it."],
  ],
  [
    "a named project is refused",
    denies("read", "web"),
    "like in web",
    ["Project read access was denied for web."],
  ],
  ["outside servers fail", { prepareMcp: fails }, "", ["MCP attachment failed"]],
  ["knowledge can't be read", { knowledgePaths: fails }, "", ["Knowledge context failed"]],
  ["the broker fails", { openBroker: fails }, "", [], "It broke"],
  ["the question can't be asked", { authorizeProjectAccess: fails }, "", [], "It broke"],
  ["the policy can't be read", { chatgptPermission: fails }, "", [], "It broke"],
])("when %s, the turn fails and the next one works", async (_, inputs, words, texts, error) => {
  // A copy, so that changes to the stage's inputs can't reach the row of the table, whose keys are
  // needed again below.
  const broken = { ...inputs };
  const stage = await openAgentHost({ inputs: broken, projects: ["app", "web"] });
  const { host, told, settled } = stage;
  const sent = host.send({ mode: "execute", text: `Do it ${words}` });
  if (error) await expect(sent).rejects.toThrow(error);
  else expect(await sent).toMatchObject({ state: "idle" });
  // A text that ends in "failed", such as "MCP attachment failed", serves as the last status too.
  // A refusal or a thrown error closes with the plain "Failed".
  const lastStatus = texts.find((text) => text.endsWith("failed")) ?? "Failed";
  // Neither a running provider nor an exit is told, since the turn ends before an agent is at
  // work.
  expect(told()).toEqual([
    "status: Turn accepted",
    ...texts.map((text) => `text: ${text}`),
    `status: ${lastStatus}`,
  ]);

  // Takes away what broke the turn but keeps the host. The next message can complete only if the
  // failed turn has not left the chat busy.
  for (const name of Object.keys(inputs)) Reflect.deleteProperty(stage.inputs, name);
  await host.send({ mode: "ask", text: "Then only tell me" });
  await settled();
  expect(told().slice(-2)).toEqual(COMPLETED);
});

test("a new chat works in the first project that is on show", async () => {
  const { host, projectRoots, settled, agent, folder } = await openAgentHost({
    projects: ["app", "web"],
  });
  const [app] = await projectRoots.listProjects();
  // With app hidden, web is the first project on show, and the agent's working folder below must
  // be that of web.
  await projectRoots.setProjectVisible(app?.id ?? "", false);
  await host.syncPrimary();
  await host.send({ mode: "execute", text: "Look around" });
  await settled();
  expect(agent.turns[0]?.cwd).toBe(join(folder, "web"));
  const { rootId, focusedRootId } = await host.workspace();
  expect(focusedRootId).toBe(rootId);
});

test("a folder of the turn's own project is no other project, though it is registered as one", async () => {
  const asked: string[] = [];
  const inputs: Partial<AgentHostInputs> = {
    async authorizeProjectAccess({ projectPath, capability }) {
      asked.push(`${capability} ${basename(projectPath)}`);
      return true;
    },
  };
  const { host, settled } = await openAgentHost({ inputs, projects: ["app", "app/api", "web"] });
  await host.send({ mode: "execute", text: "Do it in api like in web" });
  await settled();
  // The folder app/api lies within app, where the turn works, so naming api raises no further
  // question. Web lies outside and is asked about for reading alone, even in execute mode.
  expect(asked).toEqual(["read app", "write app", "read web"]);
});

test("an agent can't name a project in the user's place", async () => {
  const asked = new Set<string>();
  const authorizeProjectAccess = async ({ projectPath }: AccessQuestion) => {
    asked.add(basename(projectPath));
    return true;
  };
  const projects = ["app", "payroll", "shop"];
  const { host, settled } = await openAgentHost({ projects, inputs: { authorizeProjectAccess } });
  const question = { question_id: "q", prompt: "Read the project payroll, please" };
  // The prompt, the choice and the display all name payroll; only the text names shop. The text
  // alone counts as the user's words, so access is asked for app, the turn's own project, and for
  // shop.
  const answer = { ...question, choice_id: "payroll", text: "Only in shop", display: "payroll" };
  await host.send({ mode: "ask", text: JSON.stringify({ answers: [answer] }, undefined, 2) });
  await settled();
  expect([...asked]).toEqual(["app", "shop"]);
});

test("a message that can't be written down is not sent, and the user learns why", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  // Registered as a hook, so that the console is given back even when an expectation fails.
  onTestFinished(() => warn.mockRestore());
  const { agent, told, userDataRoot, host } = await openAgentHost();
  // Reads the stored chats first, so that it is the later write that meets the obstacle.
  await host.history();
  // A folder in the way.
  mkdirSync(join(userDataRoot, "conversations.json.tmp"));
  await host.send({ mode: "ask", text: "Hello" });
  expect(told().slice(-2)).toEqual([
    expect.stringMatching(
      /^text: Your message was not sent, since it could not be saved: the disk/,
    ),
    "status: Failed",
  ]);
  expect(agent.turns).toEqual([]);
});

test("an agent that dies instead of answering fails the turn", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  const { host, send, settled, told } = await openAgentHost();
  await send("ask", { say: "The connection timed out" }, { die: "Broken pipe" });
  await settled();
  expect(told().slice(-2)).toEqual(["exit: Exited 1", "status: Failed"]);
  const fault = async () => (await host.history()).conversations[0]?.fault;
  // The kind comes from what the agent said in this turn, "timed out", and not from the broken
  // pipe of which it died. The next turn shows the difference: with the broken pipe alone there is
  // no fault to name.
  expect(await fault()).toMatchObject({ kind: "timeout" });
  // What an earlier turn said explains nothing about this one.
  await send("ask", { die: "Broken pipe" });
  await settled();
  expect(await fault()).toBeNull();
  // The text of a failure may hold a key.
  expect(warn.mock.lastCall).toEqual(["A provider failed instead of answering:", "Error"]);
});

test("why an agent has failed is no part of the sentence in which it broke off", async () => {
  const { inputs, send, settled, told } = await openAgentHost();
  // Changes the provider object in place, because the host has already been opened with it.
  Object.assign(inputs.providers["openai-chatgpt"] ?? {}, {
    async sendTurn({ onText }: ProviderTurn) {
      // No line break follows, so the line is still open when the next text arrives from another
      // source.
      onText("First I");
      onText("The connection was lost.", "vantor");
      return "failed";
    },
  });
  await send("ask");
  await settled();
  const lines = told().filter((each) => each.startsWith("text: "));
  // The empty text between the two ends the open line; without it the reason would run on from
  // "First I".
  expect(lines).toEqual(["text: First I", "text: ", "text: The connection was lost."]);
});

test("an agent that stops by itself ends the turn for the user too", async () => {
  const { send, settled, told } = await openAgentHost();
  await send("ask", { end: "cancelled" }, { say: "One more thing" });
  await settled();
  // Looking at the very last lines also catches a text that is told after the end.
  expect(told().slice(-2)).toEqual(CANCELLED);
});

test("two chats run at once, and each message goes where the user looks", async () => {
  const { host, settled, told, until, agent } = await openAgentHost();
  const text = agentScript("First", { say: "One" }, { hang: true });
  const { conversationId: first } = await host.send({ mode: "ask", text });
  // The new chat moves to the front while the turn of the first one still hangs.
  const { conversationId: second } = host.newChat();
  await host.send({ mode: "ask", text: agentScript("Second", { say: "Three" }) });
  // Being busy is a matter of the single chat: the second could start beside the first, but takes
  // no further message while its own turn runs.
  await expect(host.send({ mode: "ask", text: "Again" })).rejects.toThrow("already working");

  // A follow-up in the chat behind must not bring it to the front.
  await until(() => told(first).includes("text: One"));
  const followUp = { conversationId: first, mode: "ask", text: agentScript("No", { say: "Four" }) };
  // The first turn would hang for good, so "Four" can be heard only if the follow-up ends that
  // turn and runs in the same chat.
  await host.followUp(followUp);
  await settled();
  expect(told(first)).toContain("text: Four");
  expect(told(second)).toContain("text: Three");
  expect(host.status().conversationId).toBe(second);
  expect((await host.history()).activeId).toBe(second);
  // This message names no chat, so it goes to the one in front, which must still be the second.
  await host.send({ mode: "ask", text: "Where am I?" });
  expect(agent.turns.at(-1)?.conversationId).toBe(second);
});

test("of two messages at the same moment one is turned away", async () => {
  const { host, settled, agent } = await openAgentHost();
  // Both sends are under way before either is awaited. The one called first wins, and the order of
  // the outcomes below relies on that.
  const [one, other] = await Promise.allSettled([
    host.send({ mode: "ask", text: "One" }),
    host.send({ mode: "ask", text: "Other" }),
  ]);
  expect([one.status, other.status]).toEqual(["fulfilled", "rejected"]);
  await settled();
  expect(agent.turns).toHaveLength(1);
});

test("after a start a chat is still in the mode in which it was led", async () => {
  const { folder, host, send, settled } = await openAgentHost();
  await send("ask");
  await settled();
  await host.stopAll();
  const { host: next } = await openAgentHost({ folder });
  // The mode comes from the stored chats. The status is answered at once and doesn't wait for
  // them, so they have to be read before it is asked.
  await next.history();
  expect(next.status()).toMatchObject({ state: "idle", mode: "ask" });
});

test("a chat goes on as a new one when the user has chosen another provider", async () => {
  const { host, agent, settled } = await openAgentHost();
  const { conversationId: before } = await host.send({ mode: "ask", text: "Hello" });
  await settled();
  agent.choose("cursor");
  const { conversationId: after } = await host.send({ mode: "ask", text: "Go on" });
  await settled();
  // A chat stays with the provider with which it began, as the list of providers at the end shows.
  // The other provider gets a new chat and is handed the earlier turns.
  expect(after).not.toBe(before);
  // Exactly two turns are handed over, the user's first message and its answer. The message just
  // sent is not among them.
  expect(agent.turns.at(-1)?.earlierTurns).toEqual([
    expect.anything(),
    { role: "assistant", text: "Done.\n" },
  ]);
  const { activeId, conversations } = await host.history();
  expect(activeId).toBe(after);
  expect(conversations.map(({ providerId }) => providerId)).toEqual(["openai-chatgpt", "cursor"]);
});

test("the end of the turn before says nothing about the one that is being prepared", async () => {
  const pause = createPause();
  const { host, inputs, send, settled } = await openAgentHost();
  await send("ask");
  await settled();
  // Replaced only after the first turn has ended, so that the pause holds the second one alone.
  inputs.authorizeProjectAccess = () => pause.here(true);
  const sent = send("ask", { hang: true });
  await expect.poll(pause.isReached).toBe(true);
  // The first turn has left an outcome in this chat. It must be gone as soon as the next turn is
  // being prepared, before any agent has started.
  expect(await host.history()).toMatchObject({ conversations: [{ outcome: null }] });
  pause.goOn();
  await sent;
});

test("a chat that takes over from another runs one turn, whoever finds it first", async () => {
  const pause = createPause();
  const attachments = {
    preview: async (_: string, text: string) => ({ text, error: null }),
    commit: () => undefined,
    // The files are moved during the takeover, when the new chat is already in the history but its
    // turn hasn't begun. The pause keeps that moment open.
    move: () => pause.here(undefined),
    readRoots: async () => [],
  };
  const { host, agent, settled } = await openAgentHost({ inputs: { attachments } });
  await host.send({ mode: "ask", text: "Hello" });
  await settled();
  agent.choose("cursor");
  const sent = host.send({ mode: "ask", text: agentScript("Go on", { hang: true }) });
  await expect.poll(pause.isReached).toBe(true);

  const { conversations } = await host.history();
  const conversationId = conversations.at(-1)?.id ?? "";
  // The user finds the new chat in the history and opens it before the takeover is done. A second
  // message would make two turns and a deletion would take the chat from under the first, so both
  // are turned away.
  await host.openChat({ conversationId });
  await expect(host.send({ mode: "ask", text: "Me first" })).rejects.toThrow("already working");
  await expect(host.deleteChat({ conversationId })).rejects.toThrow("Stop this chat");
  pause.goOn();
  expect(await sent).toMatchObject({ conversationId, state: "running" });
});

test("memory is asked with the user's own words, without the attached files", async () => {
  const memoryPreamble = vi.fn(async () => ({ preamble: "" }));
  // Joins the user's words with a list of files, and the preview below puts the result in the
  // place of the message. The memory must get the words back without that list.
  const text = attachmentPayload("Continue", [
    { id: "", path: "/a/b.md", label: "b", image: false },
  ]);
  const attachments = {
    preview: async () => ({ text, error: null }),
    commit() {},
    move: async () => {},
    readRoots: async () => [],
  };
  const { send, settled } = await openAgentHost({ inputs: { attachments, memoryPreamble } });
  await send("ask");
  await settled();
  expect(memoryPreamble).toHaveBeenCalledWith(expect.objectContaining({ text: "Continue" }));
});

test("a chat that can't take over leaves nothing behind", async () => {
  const attachments = {
    preview: async (_: string, text: string) => ({ text, error: null }),
    commit: () => undefined,
    move: fails,
    readRoots: async () => [],
  };
  const { host, agent, settled } = await openAgentHost({ inputs: { attachments } });
  const { conversationId } = await host.send({ mode: "ask", text: "Hello" });
  await settled();
  agent.choose("cursor");
  await expect(host.send({ mode: "ask", text: "Go on" })).rejects.toThrow("It broke");
  const { activeId, conversations } = await host.history();
  // The new chat is gone from the list and the old one is active again, as if the message had
  // never been sent.
  expect([activeId, conversations.map(({ id }) => id)]).toEqual([conversationId, [conversationId]]);
});

test("the chat that the user opens last is the one that counts", async () => {
  const { folder, host, agent, settled } = await openAgentHost();
  await host.send({ mode: "ask", text: "Hello" });
  await settled();

  // While the message is looked at, which is to go on with another provider.
  agent.choose("cursor");
  const sent = host.send({ mode: "ask", text: "Go on" });
  // Opened while the send is still under way. That message goes on in another chat, but it must
  // not pull the user away from this one.
  const { conversationId: opened } = host.newChat();
  expect((await sent).conversationId).not.toBe(opened);
  expect(host.status().conversationId).toBe(opened);
  await settled();

  // While the chat is being deleted.
  const deleted = host.deleteChat({ conversationId: opened });
  // Checked before the deletion is awaited: the chat leaves the front at once and not only when
  // the disk is done.
  expect(host.status().conversationId).not.toBe(opened);
  await deleted;

  // While the stored chats are read.
  const next = await openAgentHost({ folder, projects: [] });
  const history = next.host.history();
  const { conversationId: begun } = next.host.newChat();
  await history;
  // The stored history has chats of its own to show, but one begun while it was being read keeps
  // its place in front.
  expect(next.host.status().conversationId).toBe(begun);
});

test("a message that is called off while it is looked at reaches no agent", async () => {
  const { host, agent, told } = await openAgentHost();
  const sent = host.send({ mode: "execute", text: "Hello" });
  // Called in the same breath as the send, which has had no chance yet to get to an agent. The
  // message is still told as accepted and then as cancelled, so the user sees how it ended.
  host.cancel();
  expect(await sent).toMatchObject({ state: "idle" });
  expect(told()).toEqual(["status: Turn accepted", ...CANCELLED]);
  expect(agent.turns).toEqual([]);
});

test("a message that is still looked at when Vantor quits reaches no agent", async () => {
  const pause = createPause();
  const { host, agent, told } = await openAgentHost({
    inputs: { safeguardTurn: () => pause.here({ protectedMaterial: false, override: false }) },
  });
  const sent = host.send({ mode: "execute", text: "Hello" });
  // The pause is released only after this line, so quitting must not wait for the held message, or
  // the test would never get further.
  await host.stopAll();
  pause.goOn();
  await expect(sent).rejects.toThrow("quitting");
  // Not even the acceptance is told here, unlike for a message that the user calls off.
  expect([agent.turns, told()]).toEqual([[], []]);
});

test("a held message goes out only when the user insists on that very one", async () => {
  const protectedMaterial = { protectedMaterial: true, override: false };
  const { host, agent, settled } = await openAgentHost({
    inputs: { safeguardTurn: () => protectedMaterial },
  });
  const message = { mode: "ask", text: "The key is …" };
  // The chat has its id although the message is held back, and the later call needs that id to
  // find it.
  const { conversationId, ...held } = await host.send(message);
  expect(held).toMatchObject({ state: "idle", safeguard: "blocked" });
  // The same chat with other words. Consent holds for the text that was blocked, so this one is
  // turned away.
  const edited = { ...message, conversationId, text: "Another key" };
  await expect(host.continueSafeguard(edited)).rejects.toThrow("no longer active");
  expect(agent.turns).toHaveLength(0);
  // The refused attempt has not used up the held message. The safeguard would still call it
  // protected; the user's consent is what lets it through.
  await host.continueSafeguard({ ...message, conversationId });
  await settled();
  expect(agent.turns).toHaveLength(1);
});

test("taking a project away ends the turns that hold it", async () => {
  const { host, projectRoots, send, told, until } = await openAgentHost();
  await send("ask", { say: "Reading" }, { hang: true });
  await until(() => told().includes("text: Reading"));
  const [project] = await projectRoots.loadProjects();
  // A turn in ask mode goes on without the right to write. Only the loss of reading, below, ends
  // it.
  host.revokeProjectAccess(project?.id ?? "", "write");
  expect(host.anyRunning()).toBe(true);
  host.revokeProjectAccess(project?.id ?? "", "read");
  // Both lines are there as soon as the call returns, although the agent hangs and never ends by
  // itself.
  expect(told().slice(-2)).toEqual(["status: Project access revoked", "exit: Cancelled"]);
});

test("what ran when Vantor was killed is interrupted, and nothing else is lost", async () => {
  const stage = await openAgentHost();
  const { folder, userDataRoot, projectRoots, send, settled, until, told, host, jobs } = stage;
  await send("ask", { say: "Kept" });
  await settled();
  await send("execute", { say: "Half" }, { hang: true });
  await until(() => told().includes("text: Half"));
  // Streamed lines may wait for the disk a moment.
  const stored = () => readFileSync(join(userDataRoot, "conversations.json"), "utf8");
  // The file is JSON, in which a line break is written as a backslash and an n. The raw string
  // looks for those two characters and not for a real line break.
  await expect.poll(stored).toContain(String.raw`"Half\n"`);
  await jobs.idle();
  const [project] = await projectRoots.loadProjects();
  const before = await host.history();

  // The first host is never stopped, which stands for a killed process: the second one has only
  // what had reached the disk.
  const next = await openAgentHost({ folder, projects: [] });
  expect(await next.host.history()).toEqual({
    ...before,
    conversations: before.conversations.map((each) => ({ ...each, interrupted: true })),
  });
  // The newest job comes first. The turn that was cut off has no known end, while the earlier one
  // keeps its success.
  const states = (await next.jobs.list(project?.id ?? "")).map(({ state }) => state);
  expect(states).toEqual(["unknown", "succeeded"]);
});

test("quitting before the stores are read leaves them as they are", async () => {
  const { folder, userDataRoot, send, settled, host } = await openAgentHost();
  await send("ask", { say: "Kept" });
  await settled();
  await host.stopAll();
  const stores = () =>
    ["conversations.json", "jobs.json"].map((name) =>
      readFileSync(join(userDataRoot, name), "utf8"),
    );
  const before = stores();
  const next = await openAgentHost({ folder, projects: [] });
  // Nothing has asked for the history yet, so this host doesn't know the stored chats and jobs. If
  // it wrote out what it holds while quitting, it would replace them with nothing.
  await next.host.stopAll();
  expect(stores()).toEqual(before);
});

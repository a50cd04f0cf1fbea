/*
 * Checks that a page which is sent only differences still ends up with the same history as the
 * host. A reader joins the two sides: its request asks for the current history, lets the news
 * function work out what to send after the last answer, and notes the amounts before handing on a
 * copy. Two tests feed it from a staged host with short or long chats, others hold an answer back
 * or use hand-made turns. Each reader keeps its own news function, so the reads within a test
 * build on one another.
 */
import { expect, test } from "vitest";
import { conversationHistory } from "../../../bridge/conversation-history";
import type { BridgeTransport } from "../../../bridge/operations";
import type {
  ConversationHistory,
  ConversationNews,
  ConversationTurn,
} from "../../../common/conversations";
import { openAgentHost } from "../../../test/agent-host-stage";
import { conversationView, newConversation } from "./conversation";
import { createConversationNews } from "./conversation-news";

/** The page's side of a history, and how many chats and turns were sent for each answer. */
function readerOf(history: () => Promise<ConversationHistory>) {
  const whatIsNew = createConversationNews();
  const sent: number[] = [];
  const turnsSent: number[] = [];
  // An object rather than a bare promise, because a test replaces isClear later and request looks
  // it up anew for each answer.
  const road = { isClear: Promise.resolve() };
  const request = async (_channel: string, lastAnswerId: unknown): Promise<ConversationNews> => {
    const news = whatIsNew(await history(), lastAnswerId);
    // Counted before the wait for the road, so that a test can tell that an answer has been put
    // together while it is still held back.
    sent.push(news.changed.length);
    turnsSent.push(news.changed.reduce((sum, { turns }) => sum + turns.length, 0));
    await road.isClear;
    // With a copy, the page's side can't pass by sharing objects with the host.
    return structuredClone(news);
  };
  const read = conversationHistory({ request } as unknown as BridgeTransport);
  return { sent, turnsSent, road, read };
}

async function openHistory() {
  const stage = await openAgentHost();
  return { ...stage, ...readerOf(stage.host.history) };
}

/** Too long for one answer; the last chat is open. */
async function openLongHistory() {
  const stage = await openHistory();
  for (let chat = 0; chat < 4; chat += 1) {
    stage.host.newChat();
    await stage.send("ask", { lines: 2000 });
    await stage.settled();
  }
  return stage;
}

test("the page always has the whole history, though only news are sent", async () => {
  const { host, send, settled, read, sent } = await openHistory();
  for (let chat = 0; chat < 3; chat += 1) {
    host.newChat();
    await send("ask", { say: "Hello" });
    await settled();
  }
  expect(await read()).toEqual(await host.history());
  await send("ask", { say: "More" });
  await settled();
  expect(await read()).toEqual(await host.history());
  await host.deleteChat({ conversationId: host.status().conversationId });
  expect(await read()).toEqual(await host.history());
  // The deleted chat adds nothing to the last count: the page learns of it from the order of ids,
  // which is sent because it differs.
  expect(sent).toEqual([3, 1, 0]);
});

test("a chat that goes on comes without the turns that the page has already", async () => {
  const working = { kind: "agent_event", ref: "1" } as const;
  const states: ConversationTurn[][] = [
    [user("Go"), agent("Working", working)],
    [user("Go"), agent("Working", working), agent("Found")],
    [user("Go"), agent("Working", working), agent("Found it")],
    [user("Go"), agent("Finished", working), agent("Found it")],
    [user("Go"), agent("Finished", working), agent("Found it"), user("Thanks")],
  ];
  let shown = conversationView(newConversation("a", 0));
  const { read, turnsSent } = readerOf(async () => ({ activeId: "a", conversations: [shown] }));
  for (const turns of states) {
    shown = conversationView(newConversation("a", 0, { turns }));
    expect((await read()).conversations).toEqual([shown]);
  }
  // The count starts at the first turn that differs. In the fourth state that is the second of
  // three turns, so two are sent, though the third is unchanged.
  expect(turnsSent).toEqual([2, 1, 1, 2, 1]);
});

const user = (text: string): ConversationTurn => ({ role: "user", text });
const agent = (text: string, more: Partial<ConversationTurn> = {}): ConversationTurn => ({
  role: "assistant",
  text,
  ...more,
});

test("a long history comes in pieces, and the open chat doesn't wait for them", async () => {
  const { host, read, sent } = await openLongHistory();
  const { activeId, conversations } = await read({ inParts: true });
  // The first two chats use up the room, so the third comes without turns. The fourth is open and
  // doesn't depend on room.
  expect(conversations.map(({ turns }) => turns.length)).toEqual([2, 2, 0, 2]);
  expect(activeId).toBe(conversations[3]?.id);
  expect(await read()).toEqual(await host.history());
  // The second answer holds just the third chat, whose turns were still owed.
  expect(sent).toEqual([4, 1]);
});

test("a chat comes with its turns also when the user leaves it while an answer is on its way", async () => {
  const { host, read, road, sent } = await openLongHistory();
  const [left, next] = (await host.history()).conversations.slice(2).map(({ id }) => id);
  let arrive = () => {};
  road.isClear = new Promise((resolve) => {
    arrive = resolve;
  });
  await host.openChat({ conversationId: left });
  const first = read();
  // The first answer must be made while the earlier chat is open; switching sooner would leave
  // nothing to test.
  await expect.poll(() => sent).toHaveLength(1);
  await host.openChat({ conversationId: next });
  const second = read({ inParts: true });
  arrive();
  const whole = await host.history();
  expect(await first).toEqual(whole);
  await second;
  expect(await read()).toEqual(whole);
});

test("a long chat that goes on and on doesn't keep the others back", async () => {
  const { host, send, settled, read } = await openHistory();
  const { conversationId } = host.status();
  for (let turn = 0; turn < 6; turn += 1) {
    await send("ask", { lines: 2000 });
    await settled();
  }
  host.newChat();
  await send("ask", { say: "Hello" });
  await settled();
  await host.openChat({ conversationId });
  await read({ inParts: true });
  await send("ask", { say: "More" });
  await settled();
  // One answer is enough here: the long chat has only changed and takes no room, which leaves it
  // to the short one that came without turns before.
  expect(await read({ inParts: true })).toEqual(await host.history());
});

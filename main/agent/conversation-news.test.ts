/*
 * Checks that the page's reader and the host's news function together rebuild the full history
 * while sending little. Each request passes through a stub that notes how many chats came with a
 * `turns` field, so `sent` has one number for each request.
 */
import { expect, test } from "vitest";
import { conversationHistory } from "../../bridge/conversation-history";
import type { BridgeTransport } from "../../bridge/operations";
import type { ConversationNews } from "../../common/conversations";
import { openAgentHost } from "../../test/agent-host-stage";
import { createConversationNews } from "./conversation-news";

async function openHistory() {
  const stage = await openAgentHost();
  const { host } = stage;
  const whatIsNew = createConversationNews();
  const sent: number[] = [];
  const request = async (_channel: string, known: unknown): Promise<ConversationNews> => {
    const news = whatIsNew(await host.history(), known);
    // A chat that the page already has comes as a bare id and isn't counted.
    sent.push(news.conversations.filter((each) => "turns" in each).length);
    // Cloned as if it crossed to another process, so the page can't share objects with the host.
    return structuredClone(news);
  };
  return { ...stage, sent, read: conversationHistory({ request } as unknown as BridgeTransport) };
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
  // Three new chats, then the one that changed, then none, since a deleted chat is simply no
  // longer named.
  expect(sent).toEqual([3, 1, 0]);
});

test("a long history comes in pieces, and the open chat doesn't wait for them", async () => {
  const { host, send, settled, read, sent } = await openHistory();
  for (let chat = 0; chat < 8; chat += 1) {
    host.newChat();
    await send("ask", { lines: 30_000 });
    await settled();
  }
  const { activeId, conversations } = await read({ openChatOnly: true });
  // Six long chats use up the room of 524,288 characters, so the seventh comes without turns. The
  // eighth is open and comes regardless.
  expect(conversations.map(({ turns }) => turns.length)).toEqual([2, 2, 2, 2, 2, 2, 0, 2]);
  expect(activeId).toBe(conversations[7]?.id);
  expect(await read()).toEqual(await host.history());
  // The emptied chat counts among the eight, and is the only one fetched again.
  expect(sent).toEqual([8, 1]);
});

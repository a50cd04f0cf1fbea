import { expect, test } from "vitest";
import { conversationHistory } from "../../bridge/conversation-history";
import type { BridgeTransport } from "../../bridge/operations";
import type { ConversationNews } from "../../common/conversations";
import { openAgentHost } from "../../test/agent-host-stage";
import { createConversationNews } from "./conversation-news";

test("the page always has the whole history, though only news are sent", async () => {
  const { host, send, settled } = await openAgentHost();
  const whatIsNew = createConversationNews();
  const sent: number[] = [];
  const request = async (_channel: string, known: unknown): Promise<ConversationNews> => {
    const news = whatIsNew(await host.history(), known);
    sent.push(news.conversations.filter((each) => "turns" in each).length);
    return structuredClone(news);
  };
  const read = conversationHistory({ request } as unknown as BridgeTransport);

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
  expect(sent).toEqual([3, 1, 0]);
});

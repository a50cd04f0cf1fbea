import type {
  ConversationHistory,
  ConversationNews,
  ConversationView,
} from "../common/conversations";
import { AGENT_HISTORY_CHANNEL } from "./channels";
import type { Operation } from "./operations";

interface HistorySoFar extends ConversationHistory {
  /** The turns of some chats are still to come. Those of the open one are here. */
  more?: true;
}

/** With `inParts`, each call answers what has come by then: all of it can be too much at once. */
type ReadHistory = (options?: { inParts: boolean }) => Promise<HistorySoFar>;

/** The whole history each time, of which only what is new crosses over, piece by piece. */
export const conversationHistory: Operation<ReadHistory> = (transport) => {
  let known = new Map<string, ConversationView>();
  let lastAnswerId: number | undefined;
  let lastRead: Promise<unknown> = Promise.resolve();

  async function readOn(): Promise<HistorySoFar> {
    const answer = await transport.request(AGENT_HISTORY_CHANNEL, lastAnswerId);
    const { answerId, order, changed, more, ...others } = answer as ConversationNews;
    for (const { unchanged = 0, ...conversation } of changed) {
      const earlier = known.get(conversation.id)?.turns.slice(0, unchanged) ?? [];
      conversation.turns = [...earlier, ...conversation.turns];
      known.set(conversation.id, conversation);
    }
    if (order) known = new Map(order.map((id) => [id, known.get(id) as ConversationView]));
    lastAnswerId = answerId;
    return { ...others, conversations: [...known.values()], ...(more && { more }) };
  }

  /** Each answer goes on from the one before it. */
  function readNext(): Promise<HistorySoFar> {
    const next = lastRead.then(readOn, readOn);
    lastRead = next;
    return next;
  }

  return async ({ inParts } = { inParts: false }) => {
    let soFar = await readNext();
    while (soFar.more && !inParts) soFar = await readNext();
    return soFar;
  };
};

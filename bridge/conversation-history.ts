import type {
  ConversationHistory,
  ConversationNews,
  ConversationView,
  KnownConversations,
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
  let revisions: KnownConversations = {};

  const read: ReadHistory = async ({ inParts } = { inParts: false }) => {
    const atRequest = known;
    const answer = await transport.request(AGENT_HISTORY_CHANNEL, revisions);
    const { conversations, more, ...others } = answer as ConversationNews;
    const has = { ...revisions };
    const whole = conversations.flatMap((each) => {
      if (!("turns" in each)) return known.get(each.id) ?? [];
      const { revision, unchanged = 0, ...conversation } = each;
      const earlier = atRequest.get(each.id)?.turns.slice(0, unchanged) ?? [];
      conversation.turns = [...earlier, ...each.turns];
      // When answers to two questions cross, one may lack turns that the other has brought already.
      if (revision === undefined) {
        has[each.id] ??= 0;
        return known.get(each.id) ?? [conversation];
      }
      has[each.id] = revision;
      return [conversation];
    });
    known = new Map(whole.map((conversation) => [conversation.id, conversation]));
    revisions = Object.fromEntries(Object.entries(has).filter(([id]) => known.has(id)));
    const soFar = { ...others, conversations: whole };
    if (!more) return soFar;
    return inParts ? { ...soFar, more } : read();
  };
  return read;
};

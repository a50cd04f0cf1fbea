import type {
  ConversationHistory,
  ConversationNews,
  ConversationView,
  KnownConversations,
} from "../common/conversations";
import { AGENT_HISTORY_CHANNEL } from "./channels";
import type { Operation } from "./operations";

/** The whole history each time, of which only what is new crosses over. */
export const conversationHistory: Operation<() => Promise<ConversationHistory>> = (transport) => {
  let known = new Map<string, ConversationView>();
  let revisions: KnownConversations = {};

  return async () => {
    const answer = await transport.request(AGENT_HISTORY_CHANNEL, revisions);
    const { activeId, conversations } = answer as ConversationNews;
    const has = { ...revisions };
    const whole = conversations.flatMap((each) => {
      if (!("turns" in each)) return known.get(each.id) ?? [];
      const { revision, ...conversation } = each;
      if (revision !== undefined) has[each.id] = revision;
      return [conversation];
    });
    known = new Map(whole.map((conversation) => [conversation.id, conversation]));
    revisions = Object.fromEntries(Object.entries(has).filter(([id]) => known.has(id)));
    return { activeId, conversations: whole };
  };
};

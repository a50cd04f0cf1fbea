import { isPlainObject } from "../../common/checks";
import type {
  ConversationHistory,
  ConversationNews,
  ConversationView,
} from "../../common/conversations";

/**
 * The page asks for the history after every turn. After some months that is more than can be sent
 * each time, so that chats which the page has already are only named.
 */
export function createConversationNews() {
  const revisions = new WeakMap<ConversationView, number>();
  let last = 0;

  function revisionOf(conversation: ConversationView): number {
    const known = revisions.get(conversation);
    if (known !== undefined) return known;
    last += 1;
    revisions.set(conversation, last);
    return last;
  }

  return ({ activeId, conversations }: ConversationHistory, known: unknown): ConversationNews => {
    const pageHas = new Map(isPlainObject(known) ? Object.entries(known) : []);
    return {
      activeId,
      conversations: conversations.map((conversation) => {
        const { id } = conversation;
        const revision = revisionOf(conversation);
        return pageHas.get(id) === revision ? { id } : { ...conversation, revision };
      }),
    };
  };
}

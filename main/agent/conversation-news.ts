import { isPlainObject } from "../../common/checks";
import type {
  ConversationHistory,
  ConversationNews,
  ConversationView,
} from "../../common/conversations";

/** Of texts in one answer, in characters. While the page receives more, it stands still. */
const ROOM = 0x80000;

/**
 * The page asks for the history after every turn. After some months that is more than can be sent
 * each time, so that chats which the page has already are only named, and the others come in
 * several answers, the open one first.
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
    let room = ROOM;
    let more = false;
    const news = conversations.map((conversation) => {
      const { id, turns } = conversation;
      const revision = revisionOf(conversation);
      const had = pageHas.get(id);
      if (had === revision) return { id };
      // A chat that has only changed takes no room: one that always changes would take it for ever.
      if (had !== undefined) return { ...conversation, revision };
      if (id !== activeId && room <= 0) {
        more = true;
        return { ...conversation, turns: [] };
      }
      for (const { text } of turns) room -= text.length;
      return { ...conversation, revision };
    });
    return { activeId, more, conversations: news };
  };
}

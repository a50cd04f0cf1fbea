import { isPlainObject } from "../../../common/checks";
import type {
  ConversationHistory,
  ConversationNews,
  ConversationTurn,
  ConversationView,
} from "../../../common/conversations";

/** Of texts in one answer, in characters. While the page receives more, it stands still. */
const ROOM = 0x80000;

interface Revision {
  number: number;
  conversation: ConversationView;
  /** The one before it, and how many turns at the beginning are the same in both. */
  before?: { number: number; sameTurns: number };
}

/**
 * The page asks for the history after every turn. After some months that is more than can be sent
 * each time, so that chats which the page has already are only named, one that goes on comes without
 * its earlier turns, and the others come in several answers, the open one first.
 */
export function createConversationNews() {
  let latest = new Map<string, Revision>();
  let last = 0;

  function revisionOf(conversation: ConversationView): Revision {
    const known = latest.get(conversation.id);
    if (known?.conversation === conversation) return known;
    last += 1;
    if (!known) return { number: last, conversation };
    const sameTurns = countSameTurns(known.conversation.turns, conversation.turns);
    return { number: last, conversation, before: { number: known.number, sameTurns } };
  }

  return (history: ConversationHistory, known: unknown): ConversationNews => {
    const { activeId, conversations, ...others } = history;
    const pageHas = new Map(isPlainObject(known) ? Object.entries(known) : []);
    latest = new Map(conversations.map((each) => [each.id, revisionOf(each)]));
    let room = ROOM;
    let more = false;
    const news = [...latest.values()].map(({ number: revision, conversation, before }) => {
      const { id, turns } = conversation;
      const had = pageHas.get(id) || undefined;
      if (had === revision) return { id };
      if (before && had === before.number) {
        const unchanged = before.sameTurns;
        return { ...conversation, revision, unchanged, turns: turns.slice(unchanged) };
      }
      // A chat that has only changed takes no room: one that always changes would take it for ever.
      if (had !== undefined) return { ...conversation, revision, turns: [...turns] };
      if (id !== activeId && room <= 0) {
        more = true;
        return pageHas.has(id) ? { id } : { ...conversation, turns: [] };
      }
      for (const { text } of turns) room -= text.length;
      return { ...conversation, revision, turns: [...turns] };
    });
    return { ...others, activeId, more, conversations: news };
  };
}

function countSameTurns(before: readonly ConversationTurn[], now: readonly ConversationTurn[]) {
  const isSame = (turn: ConversationTurn, at: number) =>
    (["text", "role", "kind", "ref"] as const).every((key) => turn[key] === before[at]?.[key]);
  const change = now.findIndex((turn, at) => !isSame(turn, at));
  return change < 0 ? now.length : change;
}

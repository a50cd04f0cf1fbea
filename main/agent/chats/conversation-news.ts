import { isDeepStrictEqual } from "node:util";
import type {
  ConversationHistory,
  ConversationNews,
  ConversationTurn,
  ConversationView,
} from "../../../common/conversations";

/** Of texts in one answer, in characters. While the page receives more, it stands still. */
const ROOM = 0x20000;

/** In place of a revision: the page has all but the turns. */
const WITHOUT_TURNS = 0;

interface Revision {
  number: number;
  conversation: ConversationView;
  /** The one before it, and how many turns at the beginning are the same in both. */
  before?: { number: number; sameTurns: number };
}

/** Pages that ask again. Whichever is forgotten gets everything anew. */
const MAX_PAGES = 20;

/**
 * The page asks for the history after every turn. After some months that is more than can be sent
 * each time, so that chats which the page has already are left out, one that goes on comes without
 * its earlier turns, and the others come in several answers, the open one first.
 */
export function createConversationNews() {
  let latest = new Map<string, Revision>();
  /** The highest number that was given to a revision or an answer. */
  let last = 0;
  /** Which revision of each chat a page has since the answer. */
  const answers = new Map<number, Map<string, number>>();

  function revisionOf(conversation: ConversationView): Revision {
    const known = latest.get(conversation.id);
    if (known?.conversation === conversation) return known;
    last += 1;
    if (!known) return { number: last, conversation };
    const sameTurns = countSameTurns(known.conversation.turns, conversation.turns);
    return { number: last, conversation, before: { number: known.number, sameTurns } };
  }

  return (history: ConversationHistory, lastAnswerId: unknown): ConversationNews => {
    const { activeId, conversations, ...others } = history;
    const pageHas = answers.get(Number(lastAnswerId)) ?? new Map<string, number>();
    answers.delete(Number(lastAnswerId));
    latest = new Map(conversations.map((each) => [each.id, revisionOf(each)]));
    let room = ROOM;
    const now = new Map<string, number>();
    const changed = [...latest.values()].flatMap(({ number, conversation, before }) => {
      const { id, turns } = conversation;
      const had = pageHas.get(id);
      now.set(id, number);
      if (had === number) return [];
      if (before && had === before.number) {
        const unchanged = before.sameTurns;
        return { ...conversation, unchanged, turns: turns.slice(unchanged) };
      }
      // A chat that has only changed takes no room: one that always changes would take it for ever.
      if (had) return { ...conversation, turns: [...turns] };
      if (id !== activeId && room <= 0) {
        now.set(id, WITHOUT_TURNS);
        return had === undefined ? { ...conversation, turns: [] } : [];
      }
      for (const { text } of turns) room -= text.length;
      return { ...conversation, turns: [...turns] };
    });
    last += 1;
    answers.set(last, now);
    for (const id of [...answers.keys()].slice(0, -MAX_PAGES)) answers.delete(id);
    const order = [...now.keys()];
    const isSameOrder = isDeepStrictEqual(order, [...pageHas.keys()]);
    const more = [...now.values()].includes(WITHOUT_TURNS);
    return { answerId: last, ...others, activeId, more, ...(!isSameOrder && { order }), changed };
  };
}

function countSameTurns(before: readonly ConversationTurn[], now: readonly ConversationTurn[]) {
  const isSame = (turn: ConversationTurn, at: number) =>
    (["text", "role", "kind", "ref"] as const).every((key) => turn[key] === before[at]?.[key]);
  const change = now.findIndex((turn, at) => !isSame(turn, at));
  return change < 0 ? now.length : change;
}

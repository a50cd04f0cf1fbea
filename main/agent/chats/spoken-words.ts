import { visibleAssistantLines } from "../../../common/chat-title";
import { MAX_TURN_LENGTH } from "../../../common/durable-text";
import type { SeedTurn } from "../turns/provider-adapter";

const KEPT_TURNS = 24;

/** A chat since Vantor has started. */
interface SpokenChat {
  /** How many of its turns had been written down by then. */
  readonly before: number;
  readonly turns: readonly SeedTurn[];
}

/**
 * What was said since Vantor has started, word for word. No text that may hold a secret is ever
 * written down, but the agent that has heard it may hear it again.
 */
export function createSpokenWords() {
  const chats = new Map<string, SpokenChat>();

  const add = (id: string, chat: SpokenChat, ...turns: SeedTurn[]) =>
    chats.set(id, { ...chat, turns: [...chat.turns, ...turns].slice(-KEPT_TURNS) });

  return {
    find: (id: string): SpokenChat | undefined => chats.get(id),
    forget: (id: string) => void chats.delete(id),

    noteUser(id: string, text: string, writtenTurns: number): void {
      add(id, chats.get(id) ?? { before: writtenTurns, turns: [] }, { role: "user", text });
    },

    /** A line of the agent's reply. */
    noteAgent(id: string, line: string): void {
      const chat = chats.get(id);
      const last = chat?.turns.at(-1);
      const shown = visibleAssistantLines(line);
      const isMarker = shown === "" && line !== "";
      if (!chat || !last || isMarker) return;
      const text = `${shown}\n`;
      if (last.role === "user") add(id, chat, { role: "assistant", text });
      else if (last.text.length < MAX_TURN_LENGTH) {
        const longer = { ...last, text: last.text + text };
        chats.set(id, { ...chat, turns: [...chat.turns.slice(0, -1), longer] });
      }
    },
  };
}

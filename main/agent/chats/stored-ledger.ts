import { isDeepStrictEqual } from "node:util";
import { sleepingList } from "../../../base/sleeping-list";
import { isPlainObject } from "../../../common/checks";
import type { ConversationTurn } from "../../../common/conversations";
import { lazy } from "../../../common/lazy";
import { cutDocument } from "../list-document";
import type { Conversation } from "./conversation";
import type { Ledger } from "./ledger-changes";
import { ledgerAfterLoad, parseConversation } from "./ledger-parser";

/** A chat as it stands in the file. */
export interface StoredChat {
  /** Its turns are read when somebody first looks into them. */
  readonly conversation: Conversation;
  /** Missing when the file should have it otherwise. */
  readonly text?: Buffer;
  /** As the file should have it: not the same where an older rule let something through. */
  reviewed(): Conversation;
}

interface OwnLedger {
  ledger: Ledger;
  chats: StoredChat[];
}

/**
 * Reads the file as it was written here. What was said, which is nearly all of a file that has grown for
 * months, is left for later. Nothing where anything is unusual.
 */
export function readOwnLedger(
  document: Buffer,
  /**
   * The turns of a chat can't be read. It goes on without them, and is written so from now on. Answers
   * where its text is kept.
   */
  setAside: (text: Buffer) => string,
): OwnLedger | undefined {
  try {
    const { fields, records } = cutDocument("conversations", document) ?? {};
    if (!isPlainObject(fields) || !records) return undefined;
    const chats = Array.from(records, (text) => readChat(text, setAside));
    const conversations = chats.map(({ conversation }) => conversation);
    return { ledger: ledgerAfterLoad(fields.activeId, conversations), chats };
  } catch {
    return undefined;
  }
}

function readChat(text: Buffer, setAside: (text: Buffer) => string): StoredChat {
  const read = () => {
    const raw = JSON.parse(text.toString("utf8"));
    const conversation = parseConversation(raw);
    return { conversation, isAsStored: isDeepStrictEqual(conversation, raw) };
  };
  const header = readHeader(text);
  if (!header) {
    const { conversation, isAsStored } = read();
    return { conversation, ...(isAsStored && { text }), reviewed: () => conversation };
  }
  const whole = lazy(() => {
    try {
      return read();
    } catch (error) {
      console.warn("What was said in a chat can't be read:", error);
      const turns = [lossNotice(setAside(text))];
      return { conversation: { ...header, turns }, isAsStored: false };
    }
  });
  // It is not open any more, and is written anew at once.
  if (header.open) {
    const { conversation } = whole();
    return { conversation, reviewed: () => conversation };
  }
  const turns = sleepingList(() => [...whole().conversation.turns]);
  const conversation = { ...header, turns };
  const reviewed = () => (whole().isAsStored ? conversation : whole().conversation);
  return { conversation, text, reviewed };
}

/** Stands where the chat would look empty. */
const lossNotice = (copy: string): ConversationTurn => ({
  role: "assistant",
  text: `What was said here before can't be read: this chat is damaged. It is kept as \`${copy}\`.\n`,
});

const TURNS = ',\n      "turns": [\n';
const TURNS_END = "\n      ],\n";

/** The chat without its turns. Nothing where there are none, and for a chat of an older form. */
function readHeader(text: Buffer): Conversation | undefined {
  const start = text.indexOf(TURNS);
  const end = text.lastIndexOf(TURNS_END);
  if (start < 0 || end < start) return undefined;
  const before = text.toString("utf8", 0, start);
  const after = text.toString("utf8", end + TURNS_END.length);
  const raw = JSON.parse(`${before},"turns":[],${after}`);
  const header = parseConversation(raw);
  return isDeepStrictEqual(header, raw) ? header : undefined;
}

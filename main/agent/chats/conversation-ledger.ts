import { writeFileSync } from "node:fs";
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { quarantineCorruptFile, quarantinePathFor } from "../../../base/atomic-file";
import { createPauses } from "../../../base/pauses";
import { quietly } from "../../../base/quietly";
import { createStateFile } from "../../../base/state-file";
import type { ConversationHistory, TurnOutcome } from "../../../common/conversations";
import type { PlanCta } from "../../../common/plans";
import { createListDocument, isWritten } from "../list-document";
import type { SeedTurn } from "../turns/provider-adapter";
import { type Conversation, conversationView, planCtaForConversation } from "./conversation";
import {
  type AcceptedTurn,
  acceptTurn,
  appendAssistant,
  assignLastPlan,
  changeConversation,
  deleteConversation,
  dismissPlanCta,
  type Fork,
  finishTurn,
  forkConversation,
  type Ledger,
  liveConversation,
  movePlan,
  rememberChat,
  restoreConversation,
  upsertAgentEvent,
} from "./ledger-changes";
import { parseConversationLedger } from "./ledger-parser";
import { createSpokenWords } from "./spoken-words";
import { readOwnLedger, type StoredChat } from "./stored-ledger";

/** The window is ready by then. */
const REVIEW_AFTER_MS = 10_000;

export type ConversationLedger = ReturnType<typeof createConversationLedger>;

/**
 * The durable record of every chat, in `conversations.json`. Changes count at once for whoever
 * reads; the promise of a change settles when it is on the disk. A change that could not be written
 * is tried again with the next one.
 */
export function createConversationLedger(userDataRoot: string) {
  const path = join(userDataRoot, "conversations.json");
  const { documentOf, adopt } = createListDocument<Conversation>("conversations");
  /** What can't be read of damaged chats, by the file that it still has to get to. */
  const damaged = new Map<string, Buffer>();
  const textOf = ({ activeId, conversations }: Ledger) => documentOf({ activeId }, conversations);
  const serialize = (all: Ledger) => {
    // Some chats are read only here. The ledger is written without what can't be read of them.
    const document = textOf(all);
    keepDamaged();
    return document;
  };
  const file = createStateFile({ path, current: () => ledger && current(), serialize });
  let ledger: Ledger | undefined;
  let loading: Promise<void> | undefined;
  let problem: string | undefined;
  /** Lines of replies that are not yet in the ledger, by conversation. */
  const streamed = new Map<string, string[]>();
  const spoken = createSpokenWords();
  /** What was said before in chats that go on from others. Only their agents are told, until the end. */
  const continued = new Map<string, SeedTurn[]>();

  async function ready(): Promise<void> {
    if (ledger) return;
    loading ??= load().finally(() => {
      loading = undefined;
    });
    await loading;
  }

  async function load(): Promise<void> {
    await mkdir(userDataRoot, { recursive: true });
    const body = await readFile(path).catch(absent);
    const own = body && readOwnLedger(body, setAside);
    for (const { conversation, text } of own?.chats ?? []) if (text) adopt(conversation, text);
    const stored = own?.ledger ?? (body && parsed(body));
    // Without a copy set aside, the next save would replace the only one: a failure is raised, and
    // the next call tries again.
    if (body && !stored) {
      const copy = await quarantineCorruptFile(path);
      problem = `their file is damaged. It is kept as ${copy}`;
      console.warn(`${path} could not be read and was set aside`);
    }
    ledger = stored ?? EMPTY;
    if (!stored || (body && isWritten(textOf(stored), body))) file.adopt(ledger);
    // On a full disk the chats can still be read.
    else void quietly(file.save);
    if (own) setTimeout(() => void quietly(() => review(own.chats)), REVIEW_AFTER_MS).unref();
  }

  /** A chat can't be read. Answers where its text is kept, or will be once the disk takes it. */
  function setAside(text: Buffer): string {
    const copy = quarantinePathFor(path);
    damaged.set(copy, text);
    try {
      keepDamaged();
    } catch (error) {
      console.warn("A damaged chat could not be set aside yet", error);
    }
    return copy;
  }

  function keepDamaged() {
    for (const [copy, text] of damaged) {
      writeFileSync(copy, text);
      damaged.delete(copy);
    }
  }

  /** What was said is read late, and may hold what today's rules don't let through. */
  async function review(chats: readonly StoredChat[]): Promise<void> {
    const pause = createPauses();
    for (const { conversation, reviewed } of chats) {
      await pause();
      replaceStored(conversation, reviewed());
    }
  }

  /** Whoever has changed the chat since has written it down by today's rules. */
  function replaceStored(stored: Conversation, right: Conversation): void {
    if (stored === right || !ledger?.conversations.includes(stored)) return;
    const conversations = ledger.conversations.map((each) => (each === stored ? right : each));
    ledger = { ...ledger, conversations };
    file.saveSoon();
  }

  /** With all that has been streamed so far. Empty before the ledger is loaded. */
  function current(): Ledger {
    if (!ledger) return EMPTY;
    for (const [id, lines] of streamed) {
      ledger = changeConversation(ledger, id, (each) => appendAssistant(each, lines, Date.now()));
    }
    streamed.clear();
    return ledger;
  }

  async function change(apply: (ledger: Ledger, now: number) => Ledger): Promise<void> {
    if (!ledger) await ready();
    ledger = apply(current(), Date.now());
    await file.save();
  }

  const changeOne = (id: string, apply: (each: Conversation, now: number) => Conversation) =>
    change((all, now) => changeConversation(all, id, (each) => apply(each, now)));

  const find = (id: string) => liveConversation(current(), id);

  /** What was written down of the chat, and of those that it continues. */
  function writtenTurns(id: string, end?: number): SeedTurn[] {
    const own = (find(id)?.turns ?? []).slice(0, end).filter(({ kind }) => !kind);
    return [...(continued.get(id) ?? []), ...own.map(({ role, text }) => ({ role, text }))];
  }

  return {
    /** Loads the ledger. The lookups that answer at once find nothing before that. */
    ready,
    snapshot: find,
    providerId: (id: string): string | null => find(id)?.providerId || null,
    projectGrantId: (id: string): string | null => find(id)?.projectId || null,
    isDeleted: (id: string): boolean =>
      current().conversations.some((each) => each.id === id && each.deleted),
    planCta(id: string): PlanCta | null {
      const conversation = find(id);
      return conversation ? planCtaForConversation(conversation) : null;
    },

    async history(): Promise<ConversationHistory> {
      await ready();
      const { activeId, conversations } = current();
      const shown = conversations.filter(({ deleted }) => !deleted);
      return { activeId, conversations: shown.map(conversationView), ...(problem && { problem }) };
    },

    /** The user has opened or begun this chat. */
    noteActive: (id: string) => change((all, now) => rememberChat(all, id, now)),

    /** When it can't be written down, it was never said: the user will send it again. */
    async noteAccepted(turn: AcceptedTurn): Promise<void> {
      const { id, text } = turn;
      await ready();
      const before = current();
      try {
        await change((all, now) => acceptTurn(all, turn, now));
      } catch (error) {
        ledger = restoreConversation(current(), before, id);
        throw error;
      }
      spoken.noteUser(id, text, liveConversation(before, id)?.turns.length ?? 0);
    },

    /**
     * One line of a reply, as the provider sent it, or of what Vantor has to say in its place. Never
     * fails, and nobody needs to wait for it.
     */
    noteAssistant(id: string, line: string, { byVantor = false } = {}): void {
      if (!byVantor) spoken.noteAgent(id, line);
      const lines = streamed.get(id);
      if (lines) lines.push(line);
      else streamed.set(id, [line]);
      file.saveSoon();
    },

    noteAgentEvent: (id: string, ref: string, text: string) =>
      changeOne(id, (each, now) => upsertAgentEvent(each, ref, text, now)),

    /** `detail` is the last that the agent said. */
    noteOutcome: (id: string, outcome: TurnOutcome, detail = "") =>
      changeOne(id, (each, now) => finishTurn(each, outcome, detail, now)),

    /** At once. When it can't be written down, the chat is there again. */
    async noteDeleted(id: string): Promise<void> {
      const before = current();
      const deleted = change((all, now) => deleteConversation(all, id, now));
      try {
        await deleted;
      } catch (error) {
        ledger = restoreConversation(current(), before, id);
        throw error;
      }
      continued.delete(id);
      spoken.forget(id);
    },

    assignLastPlan: (id: string, planPath: string) =>
      changeOne(id, (each, now) => assignLastPlan(each, planPath, now)),
    dismissPlanCta: (id: string) => changeOne(id, dismissPlanCta),
    /** Both in one: whoever looked in between would find the plan offered again. */
    putPlanAway: (id: string, planPath: string) =>
      changeOne(id, (each, now) => dismissPlanCta(assignLastPlan(each, planPath, now), now)),
    /** For every chat that points to the plan. */
    movePlan: (from: string, to: string) => change((all, now) => movePlan(all, from, to, now)),

    fork(fork: Fork): Promise<void> {
      continued.set(fork.newId, writtenTurns(fork.sourceId));
      return change((all, now) => forkConversation(all, fork, now));
    },
    /** For an agent that doesn't know the chat. The newest message is the one that it gets. */
    earlierTurns(id: string): SeedTurn[] {
      const { before = 0, turns = [] } = spoken.find(id) ?? {};
      const newest = turns.findLastIndex(({ role }) => role === "user");
      return [...writtenTurns(id, before), ...turns.slice(0, Math.max(0, newest))];
    },

    /** Settles when nothing waits for the disk any longer. */
    flush: file.save,
    /** Why the last changes are not on the disk. Nothing when they are. */
    failure: file.failure,
  };
}

const EMPTY: Ledger = { activeId: null, conversations: [] };

function parsed(body: Buffer): Ledger | undefined {
  try {
    return parseConversationLedger(JSON.parse(body.toString("utf8")));
  } catch {
    return undefined;
  }
}

function absent(error: NodeJS.ErrnoException): undefined {
  if (error.code !== "ENOENT") throw error;
}

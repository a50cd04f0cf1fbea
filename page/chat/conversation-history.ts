import type { ConversationView } from "../../common/conversations";
import { REDACTED } from "../../common/durable-text";
import { visibleUserText } from "../../common/user-display";
import { railRow } from "./chat-phase";
import type { RailRow } from "./chat-rail";
import { type ChatState, type ChatTurn, chatFor, type PanelState } from "./chat-state";
import { beginTurn, nameTurn, showSubagent, UNTITLED, wakeTurns } from "./chat-turns";
import { type Follow, runs } from "./turn-course";

export interface HistoryHooks {
  follow: Follow;
  redraw(): void;
  show(chat: ChatState): void;
  /** Chats that had ended before the window opened are no news. */
  primeRail(chats: RailRow[]): void;
}

export type ConversationHistorySync = ReturnType<typeof createHistorySync>;

/** Keeps the chats in step with what the main process has stored. */
export function createHistorySync(panel: PanelState, hooks: HistoryHooks) {
  /** What each chat was last brought up to date with. */
  const known = new WeakMap<ChatState, ConversationView>();
  let isFirst = true;
  /** Every chat was read once. */
  let isWhole = false;
  let lastRun: Promise<void> = Promise.resolve();
  /** The window has shown what is here. */
  let shown: Promise<unknown> = Promise.resolve();

  /** One run at a time; each waits for the one before it, however that ended. */
  function reconcileHistory(): Promise<void> {
    lastRun = lastRun.catch(() => undefined).then(update);
    return lastRun;
  }

  /** After a year there is much to read. It comes in parts, and the window never stands still for long. */
  async function update() {
    await shown;
    const begun = new Map(panel.chats.map((chat) => [chat, chat.course.begun]));
    const atStart = isFirst;
    const history = await vantor.agent.history({ inParts: true });
    const { activeId, conversations, problem, more = false } = history;
    panel.historyProblem = problem ?? "";
    isFirst = false;
    const ended: RailRow[] = [];
    const chats = new Map(panel.chats.map((chat) => [chat.id, chat]));
    for (const conversation of conversations) {
      const chat = chats.get(conversation.id) ?? chatFor(panel, conversation.id);
      const { fault, interrupted, outcome, preview } = conversation;
      if (known.get(chat) === conversation && chat.preview === preview) continue;
      known.set(chat, conversation);
      adopt(chat, conversation);
      // A turn that is just beginning, or has begun since the question, is not in the answer.
      const { course } = chat;
      const isInStep = course.stage !== "starting" && (begun.get(chat) ?? 0) === course.begun;
      if (isInStep) hooks.follow(chat, { from: "stored", interrupted, outcome, atStart });
      const hasEnded = !fault && (outcome === "completed" || outcome === "failed");
      if (!isWhole && hasEnded && course.begun === 0) ended.push(railRow(chat));
    }
    const stored = new Set(conversations.map(({ id }) => id));
    for (const chat of panel.chats) {
      const isGone = !stored.has(chat.id) && !runs(chat.course);
      if (isGone && chat !== panel.current) chat.listed = false;
    }
    hooks.primeRail(ended);
    isWhole = !more;
    if (atStart) {
      if (activeId !== null) hooks.show(chatFor(panel, activeId));
      shown = new Promise((settle) => requestIdleCallback(settle, { timeout: 1000 }));
    }
    if (more) reconcileHistory().catch(() => undefined);
    hooks.redraw();
  }

  function adopt(chat: ChatState, conversation: ConversationView) {
    fill(chat, conversation);
    const { title, projectId, preview, updatedAt, turns } = conversation;
    const texts = turns.map(({ role, text }) => (role === "user" ? visibleUserText(text) : text));
    Object.assign(chat, {
      projectId,
      preview,
      listed: true,
      createdAt: updatedAt,
      title: title || UNTITLED,
      membershipText: [title, ...texts].join("\n"),
    });
  }

  /**
   * What is drawn already stays as it is. Of a chat that only events have told of, much is missing, and
   * a message from another window may be when the next one followed at once.
   */
  function fill(chat: ChatState, { turns, outcome }: ConversationView) {
    const heard = chat.turns;
    const messages = heard.filter(({ message }) => message).length;
    const isOver = outcome !== null && !runs(chat.course) && !chat.followUpPending;
    const isWhole = messages >= turns.filter(({ role }) => role === "user").length;
    if (messages > 0 && (isWhole || !isOver)) return;
    Object.assign(chat, { turns: [], asleep: turns, activeTurn: null, lastDay: null });
    if (chat === panel.current) wakeTurns(chat);
    // All of it was written down with the end of the turn.
    if (isOver) return;
    for (const { output, subagents } of heard) {
      for (const line of subagents) showSubagent(chat, line);
      if (output === "") continue;
      wakeTurns(chat);
      const last = chat.activeTurn ?? beginTurn(chat, "");
      last.output = joinReply(last.output, output);
    }
  }

  /**
   * The chat where a message went. One that the main process has just begun, as the continuation of
   * another, is filled; then it may show the message already.
   */
  async function syncChatFromLedger(id: string, pendingText: string) {
    // A further message would go there too, so it waits until that chat is on show.
    panel.opening += 1;
    // The message is on its way whether or not this can be read.
    const history = await vantor.agent.history().catch(() => undefined);
    panel.opening -= 1;
    const conversation = history?.conversations.find((each) => each.id === id);
    const chat = chatFor(panel, id);
    if (!conversation) return { chat, pendingUserShown: false };
    adopt(chat, conversation);
    const messages = conversation.turns.filter(({ role }) => role === "user");
    const isStored = visibleUserText(messages.at(-1)?.text ?? "") === visibleUserText(pendingText);
    const isWhole = chat.asleep.length > 0 || chat.turns.length >= messages.length;
    return { chat, pendingUserShown: isWhole && isStored };
  }

  async function findMessage(chat: ChatState, turn: ChatTurn) {
    const history = await vantor.agent.history().catch(() => undefined);
    const stored = history?.conversations.find(({ id }) => id === chat.id);
    const message = stored?.turns.findLast(({ role }) => role === "user");
    // It may be the next one's already. Then the history fills in this one in the end.
    if (message && turn === chat.turns.at(-1)) nameTurn(chat, turn, message.text);
    hooks.redraw();
  }

  /** Settles when all that was said in the open chat is here: its part comes before the others. */
  const openChatRead = async () =>
    isWhole ? undefined : reconcileHistory().catch(() => undefined);

  return { reconcileHistory, openChatRead, syncChatFromLedger, nameTurn: findMessage };
}

/**
 * The stored reply may hold the beginning of what was heard already, but for blank lines before it and
 * lines that are not kept.
 */
function joinReply(stored: string, heard: string): string {
  const before = stored.split("\n").slice(0, -1);
  const lines = heard.replace(/^\n+/, "").split("\n");
  const isHeard = (line: string, at: number) => line === lines[at] || line === REDACTED;
  let end = 0;
  while (end < before.length && !before.slice(end).every(isHeard)) end += 1;
  return [...before.slice(0, end), ...lines].join("\n");
}

import { firstQuestion } from "../../../common/agent-answers";
import type { AgentMode } from "../../../common/agent-status";
import {
  boundedConversationPreview,
  conversationTitleMetadata,
  shortChatTitle,
  visibleAssistantLines,
} from "../../../common/chat-title";
import type { ConversationTurn, TurnOutcome } from "../../../common/conversations";
import { durableConversationText, MAX_TURN_LENGTH, REDACTED } from "../../../common/durable-text";
import { messageForLength, visibleUserText } from "../../../common/user-display";
import { normalizeStoredPlanPath } from "../documents/plan-paths";
import {
  type Conversation,
  type ConversationFault,
  newConversation,
  planCtaKey,
  UNTITLED,
} from "./conversation";

/** Every chat, and the one that the user has open. Never changed in place. */
export interface Ledger {
  readonly activeId: string | null;
  /** In the order of creation, deleted ones included. */
  readonly conversations: readonly Conversation[];
}

/** Changes a chat that exists and is not deleted; anything else leaves the ledger as it is. */
export function changeConversation(
  ledger: Ledger,
  id: string,
  change: (conversation: Conversation) => Conversation,
): Ledger {
  const isMeant = (each: Conversation) => each.id === id && !each.deleted;
  if (!ledger.conversations.some(isMeant)) return ledger;
  const conversations = ledger.conversations.map((each) => (isMeant(each) ? change(each) : each));
  return { ...ledger, conversations };
}

export interface AcceptedTurn {
  id: string;
  projectId: string | null;
  providerId: string;
  modelId: string;
  mode: AgentMode;
  /** The whole message, attachments included. */
  text: string;
}

export function acceptTurn(ledger: Ledger, accepted: AcceptedTurn, now: number): Ledger {
  const { id, text, ...choices } = accepted;
  const turn: ConversationTurn = {
    role: "user",
    text: durableConversationText(messageForLength(text, MAX_TURN_LENGTH)),
  };
  const title = shortChatTitle(firstQuestion(turn.text) ?? visibleUserText(turn.text));
  const started = { ...choices, updatedAt: now, open: true } as const;
  const known = ledger.conversations.some((each) => each.id === id);
  if (!known) {
    const added = newConversation(id, now, { ...started, title: title || UNTITLED, turns: [turn] });
    return { ...ledger, conversations: [...ledger.conversations, added] };
  }
  return changeConversation(ledger, id, (conversation) => ({
    ...conversation,
    ...started,
    title: hasTitle(conversation) ? conversation.title : title || conversation.title,
    interrupted: false,
    outcome: null,
    fault: null,
    turns: [...conversation.turns, turn],
  }));
}

function hasTitle({ title }: Conversation) {
  return title !== "" && title !== UNTITLED;
}

/** The lines of a private key don't say what they are, but come behind one that does. */
function isKeyMaterial(line: string, before: readonly string[]) {
  const text = line.trim();
  // The lines of a key with a passphrase begin with these headers.
  if (/^(?:Proc-Type|DEK-Info):/.test(text)) return true;
  if (!/^[A-Za-z0-9+/]+=*$/.test(text)) return false;
  const above = before.slice(-2).join("").trimEnd();
  // The last one can be short.
  return above.endsWith(text.length < 40 ? `${REDACTED}\n${REDACTED}` : REDACTED);
}

/** Adds lines to the reply, or begins one. A title that the agent proposes is taken out of them. */
export function appendAssistant(
  conversation: Conversation,
  lines: readonly string[],
  now: number,
): Conversation {
  const last = conversation.turns.at(-1);
  const reply = last?.role === "assistant" && !last.kind ? last : undefined;
  const pieces = [reply?.text ?? ""];
  let length = pieces[0]?.length ?? 0;
  let hasReply = last?.role === "assistant";
  let title: string | null = null;
  for (const line of lines) {
    const safe = isKeyMaterial(line, pieces) ? REDACTED : durableConversationText(line);
    // Blank lines before a reply say nothing.
    if (safe === "" && !hasReply) continue;
    hasReply = true;
    title ??= conversationTitleMetadata(safe);
    const shown = visibleAssistantLines(safe);
    // A line that only proposes a title is none. Others end where they did, or the next would join.
    const isMarker = shown === "" && safe !== "";
    if (isMarker || length > MAX_TURN_LENGTH) continue;
    pieces.push(`${shown}\n`);
    length += shown.length + 1;
  }
  if (pieces.length === 1 && title === null) return conversation;

  const text = durableConversationText(pieces.join(""));
  const earlier = reply ? conversation.turns.slice(0, -1) : conversation.turns;
  return {
    ...conversation,
    title: title !== null && !conversation.titleGenerated ? title : conversation.title,
    titleGenerated: conversation.titleGenerated || title !== null,
    preview: boundedConversationPreview(text),
    updatedAt: now,
    turns: [...earlier, { role: "assistant", text }],
  };
}

const MAX_REF_LENGTH = 160;

/** Each sub-agent has one status line, which changes as the sub-agent goes on. */
export function upsertAgentEvent(
  conversation: Conversation,
  ref: string,
  text: string,
  now: number,
): Conversation {
  const turn: ConversationTurn = {
    role: "assistant",
    text: durableConversationText(text),
    kind: "agent_event",
    ref: durableConversationText(ref).slice(0, MAX_REF_LENGTH),
  };
  if (turn.text === "" || turn.ref === "") return conversation;
  const turns = [...conversation.turns];
  const known = turns.findIndex((each) => each.kind === "agent_event" && each.ref === turn.ref);
  turns.splice(known < 0 ? turns.length : known, 1, turn);
  return { ...conversation, turns, updatedAt: now };
}

/** `detail` is the last that the agent said; it may tell why the turn failed. */
export function finishTurn(
  conversation: Conversation,
  outcome: TurnOutcome,
  detail: string,
  now: number,
): Conversation {
  return {
    ...conversation,
    open: false,
    interrupted: false,
    outcome,
    fault: outcome === "failed" ? faultOf(conversation, detail.trim()) : null,
    updatedAt: now,
  };
}

const FAULT_SIGNS = [
  { kind: "timeout", retryable: true, signs: ["timed out", "timeout"] },
  {
    kind: "disconnect",
    retryable: true,
    signs: ["connection closed", "disconnected", "transport write failed", "could not start"],
  },
  {
    kind: "auth",
    retryable: false,
    signs: ["not connected", "authentication required", "not logged in", "authenticate failed"],
  },
] as const;

function faultOf({ mode, turns }: Conversation, error: string): ConversationFault | null {
  const lowerCased = error.toLowerCase();
  const found = FAULT_SIGNS.find(({ signs }) => signs.some((sign) => lowerCased.includes(sign)));
  if (!found || mode === null) return null;
  return {
    kind: found.kind,
    retryable: found.retryable,
    message: durableConversationText(error),
    pendingPrompt: turns.findLast(({ role }) => role === "user")?.text ?? "",
    retryMode: mode,
  };
}

export interface Fork {
  sourceId: string;
  newId: string;
  projectId: string | null;
  providerId: string;
  modelId: string;
}

/** A new chat that goes on where another one stands, with another provider. */
export function forkConversation(ledger: Ledger, fork: Fork, now: number): Ledger {
  const { sourceId, newId, providerId, modelId } = fork;
  if (ledger.conversations.some(({ id, deleted }) => id === newId && !deleted)) return ledger;
  const source = liveConversation(ledger, sourceId);
  const projectId = fork.projectId ?? source?.projectId ?? null;
  const added = newConversation(newId, now, { projectId, providerId, modelId });
  return { ...ledger, conversations: [...ledger.conversations, added] };
}

/** Makes a chat the one that the user has open, and begins it when it is new. */
export function rememberChat(ledger: Ledger, id: string, now: number): Ledger {
  const known = ledger.conversations.find((each) => each.id === id);
  if (known?.deleted) return ledger;
  if (known) return ledger.activeId === id ? ledger : { ...ledger, activeId: id };
  return { activeId: id, conversations: [...ledger.conversations, newConversation(id, now)] };
}

export function deleteConversation(ledger: Ledger, id: string, now: number): Ledger {
  const emptied = {
    title: "",
    preview: "",
    titleGenerated: false,
    turns: [],
    fault: null,
    open: false,
    interrupted: false,
    outcome: null,
    deleted: true,
    updatedAt: now,
  };
  return {
    activeId: ledger.activeId === id ? null : ledger.activeId,
    conversations: ledger.conversations.map((each) =>
      each.id === id ? { ...each, ...emptied } : each,
    ),
  };
}

/** The chat as it was before, also when it was the open one or when there was none. */
export function restoreConversation(ledger: Ledger, before: Ledger, id: string): Ledger {
  const former = before.conversations.find((each) => each.id === id);
  if (!former) {
    const conversations = ledger.conversations.filter((each) => each.id !== id);
    return { activeId: ledger.activeId === id ? null : ledger.activeId, conversations };
  }
  if (former.deleted) return ledger;
  return {
    activeId: ledger.activeId ?? (before.activeId === id ? id : null),
    conversations: ledger.conversations.map((each) => (each.id === id ? former : each)),
  };
}

/** The plan that the chat offers from now on, also when it was dismissed before. */
export function assignLastPlan(
  conversation: Conversation,
  path: string,
  now: number,
): Conversation {
  const lastPlanRelativePath = normalizeStoredPlanPath(path);
  const assigned = { ...conversation, lastPlanRelativePath, updatedAt: now };
  const key = planCtaKey(assigned);
  const dismissedPlanKeys = assigned.dismissedPlanKeys.filter((each) => each !== key);
  return { ...assigned, dismissedPlanKeys };
}

export function movePlan(ledger: Ledger, from: string, to: string, now: number): Ledger {
  const pointsThere = ({ deleted, lastPlanRelativePath }: Conversation) =>
    !deleted && normalizeStoredPlanPath(lastPlanRelativePath) === from;
  const conversations = ledger.conversations.map((each) =>
    pointsThere(each) ? assignLastPlan(each, to, now) : each,
  );
  return { ...ledger, conversations };
}

export function dismissPlanCta(conversation: Conversation, now: number): Conversation {
  const key = planCtaKey(conversation);
  const { lastPlanRelativePath, dismissedPlanKeys } = conversation;
  const isOpen = normalizeStoredPlanPath(lastPlanRelativePath) && !dismissedPlanKeys.includes(key);
  if (!isOpen) return conversation;
  return { ...conversation, dismissedPlanKeys: [...dismissedPlanKeys, key], updatedAt: now };
}

export function liveConversation(ledger: Ledger, id: string): Conversation | undefined {
  return ledger.conversations.find((each) => each.id === id && !each.deleted);
}

/*
 * Checks a decoded ledger value field by field and rebuilds it as typed conversations. A wrong
 * type in a required field throws, so one bad chat rejects the whole list, while optional fields
 * fall back to a default. The turns of a conversation are parsed first, then old status lines are
 * split off, and the preview may be derived from the result. ledgerAfterLoad comes last, works on
 * conversations already parsed, and settles which one is active.
 */
import { AGENT_MODES } from "../../../common/agent-status";
import {
  boundedConversationPreview,
  conversationTitleMetadata,
  visibleAssistantText,
} from "../../../common/chat-title";
import { isOneOf, isPlainObject, isRootId } from "../../../common/checks";
import type { ConversationTurn } from "../../../common/conversations";
import { durableConversationText } from "../../../common/durable-text";
import { type Conversation, type ConversationFault, legacyPreview, UNTITLED } from "./conversation";
import { type Ledger, liveConversation } from "./ledger-changes";

const MAX_TITLE_LENGTH = 160;
const MAX_REF_LENGTH = 160;

/** Throws when any part of the file is not one of ours. */
export function parseConversationLedger(value: unknown): Ledger {
  if (!isPlainObject(value) || !Array.isArray(value.conversations)) throw invalid("ledger");
  return ledgerAfterLoad(value.activeId, value.conversations.map(parseConversation));
}

export function ledgerAfterLoad(activeId: unknown = null, stored: readonly Conversation[]): Ledger {
  // A missing activeId has become null through the default parameter and passes; a number or an
  // object throws.
  if (activeId !== null && typeof activeId !== "string") throw invalid("ledger");
  // A turn that was running when Vantor ended will never be heard of again.
  const conversations = stored.map((each) =>
    each.open ? { ...each, open: false, interrupted: true } : each,
  );
  // Built with the stored id first, because liveConversation looks an id up in a whole ledger.
  const ledger = { activeId, conversations };
  return { ...ledger, activeId: existingActiveId(ledger) };
}

function existingActiveId(ledger: Ledger): string | null {
  const { activeId, conversations } = ledger;
  if (activeId === null || liveConversation(ledger, activeId)) return activeId;
  // A chat that is still listed but not live leaves nothing active. An id that no conversation has
  // falls through to the first one not deleted, or to null when there is none.
  if (conversations.some(({ id }) => id === activeId)) return null;
  return conversations.find(({ deleted }) => !deleted)?.id ?? null;
}

export function parseConversation(value: unknown): Conversation {
  if (!isPlainObject(value)) throw invalid("conversation");
  const { id, projectId, providerId, modelId, title, updatedAt, mode, open, interrupted } = value;
  // Null is accepted for projectId and mode, but a missing key is not. The finite check matters
  // even for JSON, where 1e999 parses to Infinity.
  if (
    !isRootId(id) ||
    !(projectId === null || isText(projectId)) ||
    !(isText(providerId) && isText(modelId) && isText(title)) ||
    !(typeof updatedAt === "number" && Number.isFinite(updatedAt)) ||
    !(mode === null || isOneOf(mode, AGENT_MODES)) ||
    !(typeof open === "boolean" && typeof interrupted === "boolean") ||
    !Array.isArray(value.turns)
  ) {
    throw invalid("conversation");
  }

  const stored = value.turns.map(parseTurn);
  const turns = stored.flatMap(({ turn }) => splitLegacyAgentEvent(turn));
  // The latest proposal wins: turns with the titles "A", null and "B" give "B". It is sought
  // before the split, since the split turns no longer carry titles.
  const proposed = stored.findLast((each) => each.title !== null)?.title ?? null;
  const titleGenerated = value.titleGenerated === true;
  // Cut after durableConversationText, so the limit holds for the text that is kept.
  const ownTitle = durableConversationText(title).slice(0, MAX_TITLE_LENGTH) || UNTITLED;
  // stored-ledger.ts compares this object with the raw JSON by deep equality. A key added here, or
  // a value normalised differently, makes existing chats count as not stored as they should be. A
  // title already marked as generated stays, whatever the turns propose.
  return {
    id,
    projectId,
    providerId,
    modelId,
    title: titleGenerated ? ownTitle : (proposed ?? ownTitle),
    preview: isText(value.preview)
      ? boundedConversationPreview(durableConversationText(value.preview))
      : legacyPreview(turns),
    titleGenerated: titleGenerated || proposed !== null,
    updatedAt,
    mode,
    open,
    interrupted,
    outcome: isOneOf(value.outcome, ["completed", "cancelled", "failed"] as const)
      ? value.outcome
      : null,
    deleted: value.deleted === true,
    turns,
    fault: parseFault(value.fault),
    lastPlanRelativePath: isText(value.lastPlanRelativePath)
      ? value.lastPlanRelativePath.replaceAll("\\", "/")
      : "",
    dismissedPlanKeys: Array.isArray(value.dismissedPlanKeys)
      ? value.dismissedPlanKeys.filter(isText).filter(Boolean)
      : [],
  };
}

/** The turn, and the title that its agent proposed in it. */
function parseTurn(value: unknown): { turn: ConversationTurn; title: string | null } {
  if (!isPlainObject(value) || !isText(value.text)) throw invalid("turn");
  const { role, kind, ref } = value;
  const text = durableConversationText(value.text);
  if (role === "user") return { turn: { role, text }, title: null };
  if (role !== "assistant") throw invalid("turn");
  const visible = visibleAssistantText(text);
  // Read from the full text, not from the visible part computed above.
  const title = conversationTitleMetadata(text);
  if (kind !== "agent_event") return { turn: { role, text: visible }, title };
  const known = isText(ref) ? durableConversationText(ref).slice(0, MAX_REF_LENGTH) : "";
  // An empty ref spreads nothing, so the key is absent instead of holding an empty string.
  return { turn: { role, text: visible, kind, ...(known && { ref: known }) }, title };
}

/** Older files have the status line of a sub-agent glued to the start of the reply. */
function splitLegacyAgentEvent(turn: ConversationTurn): ConversationTurn[] {
  if (turn.role !== "assistant" || turn.kind) return [turn];
  // The path ends at the end of the text or before a capital letter. "Sub-agent finished:
  // /root/scanDone" gives the status up to "scan", the path "/root/scan" and the rest "Done". With
  // a space after the path nothing matches, and the turn stays whole.
  const [status, path] =
    /^Sub-agent (?:working|finished|failed|stopped|starting|status unknown): ((?:\/[a-z0-9_]+)+)(?=$|[A-Z])/.exec(
      turn.text,
    ) ?? [];
  if (status === undefined) return [turn];
  const event: ConversationTurn = {
    role: "assistant",
    text: status,
    kind: "agent_event",
    ref: `legacy:${path}`,
  };
  const rest = turn.text.slice(status.length);
  // A status with no reply behind it yields the event alone, without an empty turn.
  return rest === "" ? [event] : [event, { role: "assistant", text: rest }];
}

function parseFault(value: unknown): ConversationFault | null {
  // Only null means no fault; a missing key goes on to the throw at the end, as does an object
  // that fails a check.
  if (value === null) return null;
  if (isPlainObject(value)) {
    const { kind, retryable, message, pendingPrompt, retryMode } = value;
    if (
      isOneOf(kind, ["timeout", "disconnect", "auth", "protocol"] as const) &&
      typeof retryable === "boolean" &&
      isText(message) &&
      isText(pendingPrompt) &&
      isOneOf(retryMode, AGENT_MODES)
    ) {
      return {
        kind,
        retryable,
        message: durableConversationText(message),
        pendingPrompt: durableConversationText(pendingPrompt),
        retryMode,
      };
    }
  }
  throw invalid("fault");
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function invalid(part: string) {
  return new Error(`Invalid ${part} in the conversations`);
}

import { sleepingList } from "../../../base/sleeping-list";
import type { AgentMode } from "../../../common/agent-status";
import { boundedConversationPreview } from "../../../common/chat-title";
import type {
  ConversationFaultView,
  ConversationTurn,
  ConversationView,
  TurnOutcome,
} from "../../../common/conversations";
import { durableConversationText } from "../../../common/durable-text";
import type { PlanCta } from "../../../common/plans";
import { redactAttachmentPaths } from "../../../common/user-display";
import { normalizeStoredPlanPath, planStatusFromRelativePath } from "../documents/plan-paths";

export interface ConversationFault extends ConversationFaultView {
  /** What the user may want to send again. */
  pendingPrompt: string;
  retryMode: AgentMode;
}

/** One chat as it is stored, in the order of the file's keys. Never changed in place. */
export interface Conversation {
  readonly id: string;
  readonly projectId: string | null;
  readonly providerId: string;
  readonly modelId: string;
  readonly title: string;
  readonly preview: string;
  /** An agent has named the chat; later proposals don't count. */
  readonly titleGenerated: boolean;
  readonly updatedAt: number;
  readonly mode: AgentMode | null;
  /** A turn is running. */
  readonly open: boolean;
  readonly interrupted: boolean;
  readonly outcome: TurnOutcome | null;
  /** Deleted chats leave their id behind, so that a late report can't revive them. */
  readonly deleted: boolean;
  readonly turns: readonly ConversationTurn[];
  readonly fault: ConversationFault | null;
  readonly lastPlanRelativePath: string;
  readonly dismissedPlanKeys: readonly string[];
}

export const UNTITLED = "New Chat";

export function newConversation(
  id: string,
  now: number,
  known: Partial<Conversation> = {},
): Conversation {
  return {
    id,
    projectId: null,
    providerId: "",
    modelId: "",
    title: UNTITLED,
    preview: "",
    titleGenerated: false,
    updatedAt: now,
    mode: null,
    open: false,
    interrupted: false,
    outcome: null,
    deleted: false,
    turns: [],
    fault: null,
    lastPlanRelativePath: "",
    dismissedPlanKeys: [],
    ...known,
  };
}

/** For chats that were stored before there were previews. */
export function legacyPreview(turns: readonly ConversationTurn[]): string {
  const last = turns.findLast(({ kind, text }) => !kind && text.trim() !== "");
  return last ? boundedConversationPreview(durableConversationText(last.text)) : "";
}

const views = new WeakMap<Conversation, ConversationView>();

/** What the page sees of a chat. As long as the chat stays the same, so does its view. */
export function conversationView(conversation: Conversation): ConversationView {
  const known = views.get(conversation);
  if (known) return known;
  const { id, projectId, providerId, modelId, title, preview } = conversation;
  const { updatedAt, interrupted, outcome, turns, fault } = conversation;
  const view = {
    id,
    projectId,
    providerId,
    modelId,
    title,
    preview,
    updatedAt,
    interrupted,
    outcome,
    // Most chats are only ever seen in a list.
    turns: sleepingList(() =>
      turns.map((turn) =>
        turn.role === "user" ? { ...turn, text: redactAttachmentPaths(turn.text) } : turn,
      ),
    ),
    fault: fault && { kind: fault.kind, retryable: fault.retryable, message: fault.message },
  };
  views.set(conversation, view);
  return view;
}

/** The user's "not now" counts for one plan in one chat. */
export function planCtaKey({ id, lastPlanRelativePath }: Conversation): string {
  return `${id}\n${normalizeStoredPlanPath(lastPlanRelativePath)}`;
}

/** The plan that the chat offers to act on, unless the user has dismissed it. */
export function planCtaForConversation(conversation: Conversation): PlanCta | null {
  const { projectId, dismissedPlanKeys } = conversation;
  const relativePath = normalizeStoredPlanPath(conversation.lastPlanRelativePath);
  if (!projectId?.trim() || relativePath === "") return null;
  if (dismissedPlanKeys.includes(planCtaKey(conversation))) return null;
  const status = planStatusFromRelativePath(relativePath);
  return { rootId: projectId, relativePath, status };
}

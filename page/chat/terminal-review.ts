import { MAX_PROMPT_LENGTH } from "../../common/agent-status";
import type { TerminalReviewDraft } from "../../common/terminal";
import type { PanelState } from "./chat-state";
import { runs } from "./turn-course";

/** What the user wants an agent to see of a terminal, for one conversation. */
export type TerminalReview = Pick<TerminalReviewDraft, "conversationId" | "text">;

/** The composer's text with the review below it; nothing when it belongs elsewhere or is too long. */
export function terminalReviewComposerValue(
  { draft, current }: Pick<PanelState, "draft" | "current">,
  { conversationId, text }: TerminalReview,
): string | undefined {
  if (!current || runs(current.course) || current.id !== conversationId) return undefined;
  const separator = draft === "" || draft.endsWith("\n") ? "" : "\n\n";
  const value = draft + separator + text;
  return value.length > MAX_PROMPT_LENGTH ? undefined : value;
}

import { MAX_PROMPT_LENGTH } from "../../common/agent-status";
import { normalizeWorkspaceError } from "../shell/error-texts";
import type { PanelState } from "./chat-state";

const PREFIX = "Terminal review: ";
const LONGEST_MESSAGE = 480;
const SECRET = /\b(?:api[_-]?key\w*|authorization\s*:)\s*\S/i;

/** What the user wants an agent to see of a terminal, for one conversation. */
export interface TerminalReviewDraft {
  conversationId: string;
  text: string;
}

export const TERMINAL_REVIEW_FAILED =
  "Terminal review: the draft could not be inserted because the active conversation changed or the agent is busy. Stop the agent, reopen the intended conversation, and try again.";

/** The composer's text with the review below it; nothing when it belongs elsewhere or is too long. */
export function terminalReviewComposerValue(
  { draft, current }: Pick<PanelState, "draft" | "current">,
  { conversationId, text }: TerminalReviewDraft,
): string | undefined {
  if (!current || current.running || current.id !== conversationId) return undefined;
  const separator = draft === "" || draft.endsWith("\n") ? "" : "\n\n";
  const value = draft + separator + text;
  return value.length > MAX_PROMPT_LENGTH ? undefined : value;
}

/** The main process's own words about a review, where they are fit to be shown. */
export function terminalReviewStatusMessage(raw: string): string | undefined {
  const message = normalizeWorkspaceError(raw);
  const isFit =
    message.startsWith(PREFIX) &&
    message.length <= LONGEST_MESSAGE &&
    !/[\r\n\\]/.test(message) &&
    !SECRET.test(message);
  return isFit ? message : undefined;
}

/*
 * Turns unknown payloads into typed requests, or throws one fixed message that doesn't tell which
 * check failed. Each parser checks the keys before the values, and hands back a plain string or a
 * newly built object, so callers can rely on the types from there on.
 */
import {
  AGENT_MODES,
  type AgentConversationSendRequest,
  type AgentSendRequest,
  MAX_PROMPT_LENGTH,
} from "../../common/agent-status";
import { hasExactKeys, isOneOf, isRootId, isUuid } from "../../common/checks";

const REFUSAL = "Rejected agent request";

export function parseAgentSend(payload: unknown): AgentSendRequest {
  if (hasExactKeys(payload, ["mode", "text"])) {
    const { mode, text } = payload;
    if (isOneOf(mode, AGENT_MODES) && isPrompt(text)) return { mode, text };
  }
  throw new Error(REFUSAL);
}

/** For everything that sends into a conversation named by the page. */
export function parseAgentFollowUp(payload: unknown): AgentConversationSendRequest {
  if (hasExactKeys(payload, ["conversationId", "mode", "text"])) {
    const { conversationId, mode, text } = payload;
    // Mode and text go through `parseAgentSend`, so both ways of sending keep the same limits.
    if (isUuid(conversationId)) return { conversationId, ...parseAgentSend({ mode, text }) };
  }
  throw new Error(REFUSAL);
}

export function parseOpenChat(payload: unknown): string {
  if (hasExactKeys(payload, ["conversationId"]) && isUuid(payload.conversationId)) {
    return payload.conversationId;
  }
  throw new Error(REFUSAL);
}

export function parseFocusGrant(payload: unknown): string {
  if (hasExactKeys(payload, ["rootId"]) && isRootId(payload.rootId)) return payload.rootId;
  throw new Error(REFUSAL);
}

/**
 * Exactly MAX_PROMPT_LENGTH UTF-16 units still pass, and so does a text of spaces alone.
 */
function isPrompt(text: unknown): text is string {
  return (
    typeof text === "string" &&
    text !== "" &&
    text.length <= MAX_PROMPT_LENGTH &&
    !text.includes("\0")
  );
}

import type { PlanCta } from "./plans";

export const AGENT_MODES = ["ask", "plan", "execute"] as const;
export type AgentMode = (typeof AGENT_MODES)[number];

export const MAX_PROMPT_LENGTH = 100_000;

/** A message for the active conversation. The text has 1 to `MAX_PROMPT_LENGTH` UTF-16 units. */
export interface AgentSendRequest {
  mode: AgentMode;
  text: string;
}

export interface ConversationRequest {
  conversationId: string;
}

/** A message for one conversation, whichever is active. */
export type AgentConversationSendRequest = ConversationRequest & AgentSendRequest;

export interface AgentStatus {
  /** Where the turn runs: another one than asked for when it moved to another provider. */
  conversationId: string;
  state: "idle" | "running";
  /** Of the last accepted turn. */
  mode: AgentMode | null;
  focusedRootId: string | null;
  /** `unwired`: an agent is installed, but none can take a turn. */
  provider: "ready" | "unwired" | "unavailable";
  planCta: PlanCta | null;
  /** Only in the answer to a message that the safeguard holds back. */
  safeguard?: "blocked";
  /** Only in the answer to a message that no agent got and that is kept nowhere. */
  unsent?: true;
}

export interface AgentWorkspaceContext {
  conversationId: string;
  /** The project that the next turn would run in. */
  rootId: string | null;
  /** The conversation belongs to that project and to no other. */
  bound: boolean;
  available: boolean;
  focusedRootId: string | null;
}

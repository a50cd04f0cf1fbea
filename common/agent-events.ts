import type { ActivitySignal } from "./agent-activity";
import type { JobState } from "./jobs";

interface SubagentView {
  jobId: string;
  /** Empty when it has none. */
  parentJobId: string;
  title: string;
  state: JobState;
  /** The line that the chat shows. */
  text: string;
}

/** Something that the user should know about a turn. */
export interface AgentNotice {
  title: string;
  text: string;
  /** The settings page where the user can change the outcome. */
  settings?: "mcp" | "security" | "account";
}

type ConversationEvent =
  /** Whole lines of the reply, without the last line feed. */
  | { kind: "text"; text: string }
  | { kind: "status" | "exit"; text: string }
  | { kind: "activity"; activity: ActivitySignal }
  | { kind: "subagent"; subagent: SubagentView }
  | ({ kind: "notice" } & AgentNotice);

/** What happens in a conversation, as it happens. */
export type AgentEvent = { conversationId: string } & ConversationEvent;

/**
 * What the main process says of a turn's course, as its status or in place of a reply. The chat has
 * words of its own for these, and goes by them.
 */
export const TURN_NOTICES = {
  accepted: "Turn accepted",
  running: "Provider running",
  completed: "Completed",
  failed: "Failed",
  cancelled: "Cancelled",
  /** Followed by the code with which the agent has ended. */
  exited: "Exited ",
  busy: "That conversation is already working.",
  noProject: "No project selected",
  noProvider: "No provider CLI is installed",
  unwired: "Provider protocol is not wired",
  mcpFailed: "MCP attachment failed",
  knowledgeFailed: "Knowledge context failed",
} as const;

export const unwiredProviderText = (providerId: string): string =>
  `Provider ${providerId} is installed but its turn protocol is not wired`;

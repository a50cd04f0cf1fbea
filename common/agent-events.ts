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

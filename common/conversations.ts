export type TurnOutcome = "completed" | "cancelled" | "failed";

export interface ConversationTurn {
  role: "user" | "assistant";
  text: string;
  /** A status line about a sub-agent, not a reply. */
  kind?: "agent_event";
  /** Which sub-agent's. */
  ref?: string;
}

/** Why the last turn failed, where that is known. */
export interface ConversationFaultView {
  kind: "timeout" | "disconnect" | "auth" | "protocol";
  retryable: boolean;
  message: string;
}

export interface ConversationView {
  id: string;
  projectId: string | null;
  /** Empty before the first turn. */
  providerId: string;
  modelId: string;
  title: string;
  /** One line of the latest reply. */
  preview: string;
  /** Milliseconds since 1970. */
  updatedAt: number;
  /** Vantor ended while a turn was running. */
  interrupted: boolean;
  /** Of the last turn that ended. */
  outcome: TurnOutcome | null;
  turns: ConversationTurn[];
  fault: ConversationFaultView | null;
}

export interface ConversationHistory {
  activeId: string | null;
  /** In the order in which they were created. */
  conversations: ConversationView[];
  /** Why earlier ones are missing, and where they are kept. */
  problem?: string;
}

/** A chat that is new to the page, or has changed. */
interface ConversationUpdate extends ConversationView {
  /** So many turns at the beginning are as the page has them, and are left out. */
  unchanged?: number;
}

/** The history as it is sent: what is new since an earlier answer to the same page. */
export interface ConversationNews {
  /** The page names it in its next question. */
  answerId: number;
  activeId: string | null;
  problem?: string;
  /** There was no room for the turns of some chats. Those come next time. */
  more: boolean;
  /** Of the chats' ids. Missing when it is as before. */
  order?: string[];
  changed: ConversationUpdate[];
}

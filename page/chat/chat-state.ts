import type { AgentMode, AgentStatus, AgentWorkspaceContext } from "../../common/agent-status";
import type { AttachmentChip } from "../../common/composer";
import type { ConversationTurn } from "../../common/conversations";
import type { JobState } from "../../common/jobs";
import type { PlanCta } from "../../common/plans";
import { NO_TURN, type TurnCourse } from "./turn-course";

export type ShownAttachment = Pick<AttachmentChip, "id" | "label" | "image">;

/** What the user sent. */
export interface UserMessage {
  /** The user's own words. */
  text: string;
  attachments: readonly ShownAttachment[];
}

export interface SubagentLine {
  jobId: string;
  text: string;
  state: JobState;
}

/** A message with all that the agent made of it, or what an agent began by itself. */
export interface ChatTurn {
  /** Begins a new day. */
  day: string | null;
  message: UserMessage | null;
  subagents: SubagentLine[];
  /** The reply so far. Each piece of it ends with a line feed. */
  output: string;
  /** The reply's last line stands in a code block. */
  isInCode: boolean;
  /** Sent from here, and the main process has not reported yet that it has taken the message. */
  isPending: boolean;
}

export interface ChatState {
  id: string;
  projectId: string | null;
  /** Of a chat that no project owns yet: the one whose list it is shown in. */
  provisionalProjectId: string | null;
  /** Empty until it has one. */
  title: string;
  /** One line of what was said last. */
  preview: string;
  /** All that was said: the list finds the names of projects in it. */
  membershipText: string;
  /** Orders the list. Milliseconds since 1970. */
  createdAt: number;
  listed: boolean;
  turns: ChatTurn[];
  /** Stored turns that nobody has needed yet. Most chats are only ever seen in the list. */
  asleep: readonly ConversationTurn[];
  /** Gets what the agent writes. The last one, except while a follow-up waits to be accepted. */
  activeTurn: ChatTurn | null;
  /** The day of the last turn that began one. */
  lastDay: string | null;
  course: TurnCourse;
  followUpPending: boolean;
  /** For the next message: as the user has chosen, else as the last one was sent. */
  mode: AgentMode | null;
  /** A tool of its agent waits for the user's answer. */
  needsApproval: boolean;
  /** Were refused or held back, and wait for room in the composer. */
  returned: Submitted[];
}

/** What of the composer went out with a message. */
export interface Submitted {
  draft: string;
  attachments: readonly AttachmentChip[];
}

export interface OutgoingMessage {
  mode: AgentMode;
  text: string;
  /** Missing for answers to an agent's questions, which come from a form. */
  submitted?: Submitted;
}

/** The one message that the safeguard holds back. */
export interface HeldTurn extends OutgoingMessage {
  conversationId: string;
  /** The draft at that time. Changing it lets the message go. */
  draft: string;
}

export interface PanelState {
  chats: ChatState[];
  /** Why the stored chats are not here; empty when they are. */
  historyProblem: string;
  /** The one on show; none before the main process has told. */
  current: ChatState | null;
  /** Another chat is being opened: a message sent now could reach either of them. */
  opening: number;
  provider: AgentStatus["provider"];
  providerName: string;
  modelLabel: string;
  workspace: AgentWorkspaceContext | null;
  planCta: PlanCta | null;
  held: HeldTurn | null;
  /** The composer. */
  mode: AgentMode;
  draft: string;
  attachments: readonly AttachmentChip[];
}

export function emptyPanel(): PanelState {
  return {
    chats: [],
    historyProblem: "",
    current: null,
    opening: 0,
    provider: "unavailable",
    providerName: "",
    modelLabel: "",
    workspace: null,
    planCta: null,
    held: null,
    mode: "execute",
    draft: "",
    attachments: [],
  };
}

/** The chat with this id; the first mention of an id makes one. */
export function chatFor(panel: PanelState, id: string): ChatState {
  const known = panel.chats.find((chat) => chat.id === id);
  if (known) return known;
  const chat: ChatState = {
    id,
    projectId: null,
    provisionalProjectId: null,
    title: "",
    preview: "",
    membershipText: "",
    createdAt: Date.now(),
    listed: false,
    turns: [],
    asleep: [],
    activeTurn: null,
    lastDay: null,
    course: NO_TURN,
    followUpPending: false,
    mode: null,
    needsApproval: false,
    returned: [],
  };
  panel.chats.push(chat);
  return chat;
}

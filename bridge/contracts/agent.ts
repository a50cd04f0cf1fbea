import type { AgentEvent } from "../../common/agent-events";
import type {
  AgentConversationSendRequest,
  AgentSendRequest,
  AgentStatus,
  AgentWorkspaceContext,
  ConversationRequest,
} from "../../common/agent-status";
import type {
  AttachmentChip,
  AttachmentPreview,
  AttachmentPreviewRequest,
  CompletionRequest,
  CompletionRow,
} from "../../common/composer";
import type { ConversationNews } from "../../common/conversations";
import type { Job, JobEvent, JobsPush } from "../../common/jobs";
import type { PlanAction, PlanPreview } from "../../common/plans";

export interface AgentRequests {
  "vantor:agent:status": () => AgentStatus;
  /**
   * Before a window closes: what can't be saved and would be lost with it. Empty when nothing is, and
   * when another window has told it in the same attempt.
   */
  "vantor:agent:unsaved": (request: { attempt: string }) => string;
  "vantor:agent:workspace": () => AgentWorkspaceContext;
  "vantor:agent:history": (lastAnswerId?: number) => ConversationNews;
  "vantor:agent:focusGrant": (request: { rootId: string }) => AgentStatus;
  /** Back to the primary project. */
  "vantor:agent:clearFocus": () => AgentStatus;

  /** This and the next two answer once the provider has the turn, or when it ends before that. */
  "vantor:agent:send": (request: AgentSendRequest) => AgentStatus;
  /** Ends the running turn and sends in the same conversation. */
  "vantor:agent:follow-up": (request: AgentConversationSendRequest) => AgentStatus;
  /** Sends a message that the safeguard holds back. */
  "vantor:agent:safeguard-continue": (request: AgentConversationSendRequest) => AgentStatus;
  "vantor:agent:safeguard-dismiss": () => AgentStatus;
  /** Ends the turn of the active conversation. */
  "vantor:agent:cancel": () => AgentStatus;

  "vantor:agent:newChat": () => AgentStatus;
  "vantor:agent:openChat": (request: ConversationRequest) => AgentStatus;
  "vantor:agent:deleteChat": (request: ConversationRequest) => AgentStatus;

  /** Does what the plan action "execute" does. */
  "vantor:agent:build-plan": () => AgentStatus;
  "vantor:agent:plan-action": (request: { action: PlanAction }) => AgentStatus;
  "vantor:agent:plan-read": () => PlanPreview;
  "vantor:agent:dismiss-plan-cta": () => AgentStatus;

  /** The focused project's jobs: newest first, each followed by its sub-agents. */
  "vantor:jobs:list": () => JobsPush;
  /** The jobs of a long list that did not come with it. Jobs that are gone are left out. */
  "vantor:jobs:more": (request: { jobIds: string[] }) => Job[];
  /** What happened in a job; nothing where it was not recorded. */
  "vantor:jobs:history": (request: { jobId: string }) => JobEvent[] | null;

  "vantor:composer:list": () => AttachmentChip[];
  "vantor:composer:pick": () => AttachmentChip[];
  "vantor:composer:drop": (request: { paths: string[] }) => AttachmentChip[];
  "vantor:composer:paste": () => AttachmentChip[];
  "vantor:composer:remove": (request: { id: string }) => AttachmentChip[];
  "vantor:composer:complete": (request: CompletionRequest) => CompletionRow[];
  "vantor:composer:available": (request: { paths: string[] }) => boolean[];
  "vantor:composer:thumbnail": (request: AttachmentPreviewRequest) => AttachmentPreview[];
}

export interface AgentEvents {
  "vantor:agent:event": AgentEvent;
  "vantor:jobs:event": JobsPush;
}

export const JOB_STATES = [
  "queued",
  "running",
  "waiting_for_approval",
  "waiting_for_input",
  "succeeded",
  "failed",
  "canceled",
  "stopped",
  "unknown",
] as const;
export type JobState = (typeof JOB_STATES)[number];

const OPEN_STATES: readonly JobState[] = [
  "queued",
  "running",
  "waiting_for_approval",
  "waiting_for_input",
];

export function isOpenJob({ state }: { state: JobState }): boolean {
  return OPEN_STATES.includes(state);
}

export const JOB_EVENT_KINDS = ["phase", "approval", "tool", "failure"] as const;

export interface JobEvent {
  at: EpochSeconds;
  kind: (typeof JOB_EVENT_KINDS)[number];
  label: string;
}

export interface TokenUsage {
  tokensIn: number;
  tokensOut: number;
  tokensTotal: number;
}

export const MEMORY_STATUSES = ["supplied", "empty", "unavailable", "not_used"] as const;

/** What the project's memory added to a turn's prompt. */
export interface MemoryContext {
  status: (typeof MEMORY_STATUSES)[number];
  estimatedTokens: number;
  tokenBudget: number;
  candidatesFound: number;
  items: MemoryContextItem[];
  /** Reason to number of candidates. */
  rejected: Record<string, number>;
  failure: string;
}

interface MemoryContextItem {
  id: string;
  title: string;
  kind: string;
  sourceType: string;
  stale: boolean;
}

/** Whole seconds since 1970; 0 stands for none. */
type EpochSeconds = number;

/** One turn of an agent in a project, or a sub-agent that it started. */
export interface Job {
  jobId: string;
  projectId: string;
  conversationId: string;
  providerId: string;
  /** Empty when unknown. */
  model: string;
  title: string;
  state: JobState;
  createdAt: EpochSeconds;
  startedAt: EpochSeconds;
  /** 0 while the job is open, and when nobody knows how it ended. */
  completedAt: EpochSeconds;
  failure: string;
  /** As the provider reported them. */
  changedFiles: string[];
  /** A turn when missing. */
  kind?: "turn" | "subagent";
  parentJobId?: string;
  /** The provider's own name for a sub-agent's session. */
  providerSessionId?: string;
  childJobIds?: string[];
  /** The user's answer to whether the turn may start sub-agents. */
  subagentDecision?: "allowed" | "denied";
  tokenUsage?: TokenUsage;
  memoryContext?: MemoryContext;
  /** Oldest first. */
  events?: JobEvent[];
}

/**
 * The focused project's jobs as the windows get them: whole at first, then only what is new since the
 * last push, and their order where that has changed. After some months the list is too long to be sent
 * several times a second, or at once: the windows then ask for the jobs of which only the order tells.
 */
export type JobsPush = Job[] | { order?: string[]; changed: Job[] };

/** In one message. While a window takes a longer one, it stands still and gets no other answer. */
export const JOBS_AT_ONCE = 250;

/** As the windows get it: what led to the end is sent when somebody wants to know. */
export function listedJob(job: Job): Job {
  if (isOpenJob(job) || !job.events) return job;
  const { events: _, ...listed } = job;
  return listed;
}

/*
 * Works out the next list of jobs from the present one whenever a turn or a sub-agent starts,
 * reports or ends. The functions take the list and answer a list, so the caller has to keep the
 * answer and pass it to the next call. Most changes find their record through openTurnJob, which
 * makes beginJob the step that has to come first; after settleJob, files, events and phases of
 * that conversation go nowhere. Texts from outside are shortened and cleaned on their way in, and
 * the parser of the stored file uses the same cleaners.
 */
import { randomUUID } from "node:crypto";
import type { TurnOutcome } from "../../../common/conversations";
import { durableJobLabel, durableJobPath, durableJobText } from "../../../common/durable-text";
import {
  isOpenJob,
  type Job,
  type JobEvent,
  type JobState,
  type MemoryContext,
  type TokenUsage,
} from "../../../common/jobs";
import type { SubagentChange } from "../turns/provider-adapter";
import { jobTitleFromPrompt } from "./job-title";

/** Every job in the order of creation. Neither the list nor its records are changed in place. */
export type Jobs = readonly Job[];

const UNTITLED_JOB = "Agent job";
/**
 * Also a marker: upsertSubagentJob replaces a title as long as it equals this text.
 */
const UNTITLED_SUBAGENT = "Sub-agent";
const MAX_ID_LENGTH = 160;
const MAX_TITLE_LENGTH = 160;
const MAX_EVENTS = 500;

export interface JobStart {
  conversationId: string;
  projectId: string;
  providerId: string;
  model: string;
  /** The user's message. */
  title: string;
  memoryContext?: MemoryContext;
  subagentDecision?: "allowed" | "denied";
}

export interface JobEnd {
  conversationId: string;
  outcome: TurnOutcome;
  failure: string;
  changedFiles: readonly string[];
  model: string;
  tokenUsage?: TokenUsage;
}

/** The conversation's job that still runs, sub-agents aside. */
function openTurnJob(jobs: Jobs, conversationId: string): Job | undefined {
  // The last one counts because beginJob appends new jobs at the end.
  return jobs.findLast(
    (job) => job.conversationId === conversationId && job.kind !== "subagent" && isOpenJob(job),
  );
}

/**
 * Finds the record by identity, so `job` must come from this very list. A record that an earlier
 * replacement has superseded matches nothing, and the change would be lost silently.
 */
function replace(jobs: Jobs, job: Job, change: Partial<Job>): Jobs {
  return jobs.map((each) => (each === job ? { ...job, ...change } : each));
}

/**
 * Continues the conversation's open job if there is one, keeping its id, title and start time;
 * otherwise appends a new one.
 */
export function beginJob(jobs: Jobs, start: JobStart, now: number): Jobs {
  const { conversationId, projectId, providerId, subagentDecision, memoryContext } = start;
  // A record with an empty id would make parseJob reject the whole stored file.
  if (projectId.trim() === "" || conversationId.trim() === "") return jobs;
  // Absent values add no key, so a follow-up message without them leaves the open job's earlier
  // ones in place.
  const known = {
    ...(subagentDecision && { subagentDecision }),
    ...(memoryContext && { memoryContext: durableMemoryContext(memoryContext) }),
  };
  const open = openTurnJob(jobs, conversationId);
  if (open) {
    const model = open.model || cleanModel(start.model);
    return replace(jobs, open, { state: "running", completedAt: 0, model, ...known });
  }
  const job = newJob(
    { projectId, conversationId, providerId, model: cleanModel(start.model) },
    now,
  );
  const title = jobTitleFromPrompt(start.title) || UNTITLED_JOB;
  return [...jobs, { ...job, title, kind: "turn", ...known }];
}

type JobOrigin = Pick<Job, "projectId" | "conversationId" | "providerId" | "model">;

function newJob(origin: JobOrigin, now: number): Job {
  return {
    jobId: randomUUID(),
    ...origin,
    title: "",
    state: "running",
    createdAt: now,
    startedAt: now,
    completedAt: 0,
    failure: "",
    changedFiles: [],
    childJobIds: [],
  };
}

/**
 * A turn's "cancelled" becomes a job's "canceled": the two spellings belong to different types.
 * With `satisfies`, an outcome without an entry fails to compile.
 */
const END_STATES = {
  completed: "succeeded",
  failed: "failed",
  cancelled: "canceled",
} as const satisfies Record<TurnOutcome, JobState>;

/**
 * Ends the conversation's open job. Without one the same list comes back, so a second end for one
 * turn changes nothing.
 */
export function settleJob(jobs: Jobs, end: JobEnd, now: number): Jobs {
  const job = openTurnJob(jobs, end.conversationId);
  if (!job) return jobs;
  const settled = replace(jobs, job, {
    state: END_STATES[end.outcome],
    completedAt: now,
    failure: end.outcome === "failed" ? durableJobText(end.failure) : "",
    model: job.model || cleanModel(end.model),
    changedFiles: mergeFiles(job.changedFiles, end.changedFiles),
    ...(end.tokenUsage && { tokenUsage: cleanUsage(end.tokenUsage) }),
  });
  if (end.outcome !== "cancelled") return settled;
  // Read from the old list, which is enough: settling changes no parent link, and just the ids are
  // used.
  const below = descendants(jobs, job.jobId);
  return settled.map((each) =>
    below.has(each.jobId) && isOpenJob(each)
      ? { ...each, state: "stopped", completedAt: now, failure: "" }
      : each,
  );
}

/**
 * Follows parent links downwards through all levels. If A is a child of turn T and B a child of A,
 * the set grows from T to T, A, B, and T is taken out at the end. A set takes each id once, so
 * even a circle of links comes to an end.
 */
function descendants(jobs: Jobs, jobId: string): Set<string> {
  const found = new Set([jobId]);
  // What is added meanwhile is visited too.
  for (const parent of found) {
    for (const job of jobs) if (job.parentJobId === parent) found.add(job.jobId);
  }
  found.delete(jobId);
  return found;
}

export function noteJobFiles(jobs: Jobs, conversationId: string, files: readonly string[]): Jobs {
  const job = openTurnJob(jobs, conversationId);
  if (!job) return jobs;
  const changedFiles = mergeFiles(job.changedFiles, files);
  // Merging drops no known path, so a greater length is proof of a new one. Otherwise the same
  // list is answered, not a copy.
  const isNew = changedFiles.length > job.changedFiles.length;
  return isNew ? replace(jobs, job, { changedFiles }) : jobs;
}

function mergeFiles(known: readonly string[], reported: readonly string[]): string[] {
  return [...new Set([...known, ...reported.map(durableJobPath).filter(Boolean)])];
}

export function appendJobEvent(jobs: Jobs, conversationId: string, event: JobEvent): Jobs {
  const job = openTurnJob(jobs, conversationId);
  const label = durableJobLabel(event.label, 180);
  if (!job || label === "") return jobs;
  const added = { at: wholeNumber(event.at), kind: event.kind, label };
  // Keeps the newest events: the 501st pushes out the first.
  return replace(jobs, job, { events: [...(job.events ?? []), added].slice(-MAX_EVENTS) });
}

/** Takes over what the turn's activity says about who waits for whom. */
export function syncOpenJobStateFromPhase(
  jobs: Jobs,
  conversationId: string,
  phase: string,
  busy: boolean,
): Jobs {
  const job = openTurnJob(jobs, conversationId);
  const state = stateOfPhase(phase.trim(), busy);
  return job && state && state !== job.state ? replace(jobs, job, { state }) : jobs;
}

/**
 * Waiting counts whether or not the turn is busy, but "running" needs both a busy turn and one of
 * the listed phases. Any other phase answers undefined, which leaves the job's state as it is.
 */
function stateOfPhase(phase: string, busy: boolean): JobState | undefined {
  if (phase === "Waiting for approval") return "waiting_for_approval";
  if (phase === "Waiting for user") return "waiting_for_input";
  return busy && ["", "Working", "Retrying"].includes(phase) ? "running" : undefined;
}

/** Answers the sub-agent's job too; none when it belongs to no running turn. */
export function upsertSubagentJob(
  jobs: Jobs,
  conversationId: string,
  change: SubagentChange,
  now: number,
): { jobs: Jobs; job?: Job } {
  const title = durableJobText(change.title, MAX_TITLE_LENGTH);
  const tokenUsage = change.tokenUsage && { tokenUsage: cleanUsage(change.tokenUsage) };
  // A null session matches no job, so a sub-agent without a parent session falls to the turn's job
  // below.
  const subagent = (sessionId: string | null) =>
    jobs.find(
      (job) =>
        job.conversationId === conversationId &&
        job.kind === "subagent" &&
        job.providerSessionId === sessionId,
    );

  // Looked up before the running turn, so a late report still reaches its record after the turn
  // was settled.
  const known = subagent(change.providerSessionId);
  if (known) {
    // True just for the step from open to ended. A later report neither moves the end time nor
    // reopens the job, though it can still bring token usage.
    const ends = isOpenJob(known) && !isOpenJob(change);
    const job: Job = {
      ...known,
      title: known.title === UNTITLED_SUBAGENT && title !== "" ? title : known.title,
      state: isOpenJob(known) ? change.state : known.state,
      completedAt: ends ? now : known.completedAt,
      ...tokenUsage,
    };
    return { jobs: jobs.map((each) => (each === known ? job : each)), job };
  }

  const root = openTurnJob(jobs, conversationId);
  if (!root || change.providerSessionId.trim() === "") return { jobs };
  const parent = subagent(change.parentProviderSessionId) ?? root;
  const { projectId, providerId, model } = root;
  const job: Job = {
    ...newJob({ projectId, conversationId, providerId, model }, now),
    title: title || UNTITLED_SUBAGENT,
    state: change.state,
    completedAt: isOpenJob(change) ? 0 : now,
    kind: "subagent",
    parentJobId: parent.jobId,
    providerSessionId: durableJobText(change.providerSessionId, MAX_ID_LENGTH),
    ...tokenUsage,
  };
  // The link is kept on both sides: descendants follows `parentJobId`, while jobsForProject
  // follows `childJobIds`.
  const childJobIds = [...(parent.childJobIds ?? []), job.jobId];
  return { jobs: [...replace(jobs, parent, { childJobIds }), job], job };
}

/** The project's jobs, newest first, each followed by its sub-agents; strays at the end. */
export function jobsForProject(jobs: Jobs, projectId: string | null): Job[] {
  if (!projectId?.trim()) return [];
  const ofProject = new Map(
    jobs.filter((job) => job.projectId === projectId).map((job) => [job.jobId, job]),
  );
  const listed = new Set<Job>();
  // Marks a job before going down to its children, so none is listed twice and a circle of links
  // ends. An id from another project finds nothing and is skipped.
  const list = (job: Job | undefined) => {
    if (!job || listed.has(job)) return;
    listed.add(job);
    for (const id of job.childJobIds ?? []) list(ofProject.get(id));
  };
  const all = [...ofProject.values()];
  // Created as T1, its sub-agent A, then T2, the jobs come out as T2, T1, A. The second pass adds
  // sub-agents that no listed job names as a child.
  for (const job of all.filter(({ kind }) => kind !== "subagent").reverse()) list(job);
  for (const job of all) list(job);
  return [...listed];
}

/**
 * "unknown" becomes empty so that `job.model || ...` can still fill in the real name later.
 */
export function cleanModel(model: string): string {
  const name = model.trim();
  return name === "unknown" ? "" : durableJobLabel(name, 80);
}

export function cleanUsage({ tokensIn, tokensOut, tokensTotal }: TokenUsage): TokenUsage {
  return {
    tokensIn: wholeNumber(tokensIn),
    tokensOut: wholeNumber(tokensOut),
    tokensTotal: wholeNumber(tokensTotal),
  };
}

/**
 * Copies field by field, so anything else on the incoming object is left behind. Items whose id is
 * empty after cleaning and reasons with no count are dropped.
 */
export function durableMemoryContext(context: MemoryContext): MemoryContext {
  const { status, estimatedTokens, tokenBudget, candidatesFound, items, rejected } = context;
  return {
    status,
    estimatedTokens,
    tokenBudget,
    candidatesFound,
    items: items
      .map(({ id, title, kind, sourceType, stale }) => ({
        id: durableJobText(id, MAX_ID_LENGTH),
        title: durableJobText(title),
        kind: durableJobText(kind, 80),
        sourceType: durableJobText(sourceType, 80),
        stale,
      }))
      .filter(({ id }) => id !== ""),
    rejected: Object.fromEntries(
      Object.entries(rejected)
        .filter(([, count]) => count > 0)
        .map(([reason, count]) => [durableJobText(reason, 80), count]),
    ),
    failure: durableJobText(context.failure),
  };
}

/** Zero for anything that is no number above it. */
export function wholeNumber(value: unknown): number {
  // 3.7 gives 3 and 0.5 gives 0; the text "12", NaN and Infinity give 0 too.
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0;
}

/*
 * Turns the stored job file back into job records. There are two ways in: parseJobStore takes a
 * value that is already parsed and throws on a bad record, while readOwnJobs works on the raw
 * bytes, record by record, and answers undefined instead. Both send each record through parseJob,
 * which insists on ids and state and repairs or drops the rest, and both finish with
 * reconcileJobsAfterLoad, which needs the complete list because it follows links between jobs.
 */
import { createPauses } from "../../../base/pauses";
import { sleepingList } from "../../../base/sleeping-list";
import { isOneOf, isPlainObject } from "../../../common/checks";
import { durableJobLabel, durableJobPath, durableJobText } from "../../../common/durable-text";
import {
  isOpenJob,
  JOB_EVENT_KINDS,
  JOB_STATES,
  type Job,
  type JobEvent,
  MEMORY_STATUSES,
  type MemoryContext,
} from "../../../common/jobs";
import { parsedObject } from "../../../common/json";
import { cutDocument } from "../list-document";
import {
  cleanModel,
  cleanUsage,
  durableMemoryContext,
  type Jobs,
  wholeNumber,
} from "./job-changes";

/** Throws a reason in one word when any part of the file is not one of ours. */
export function parseJobStore(value: unknown): Jobs {
  // One bad record rejects the whole file, since parseJob throws out of the map.
  if (!isPlainObject(value) || !Array.isArray(value.jobs)) throw new Error("invalid-envelope");
  return reconcileJobsAfterLoad(value.jobs.map(parseJob));
}

interface OwnJobs {
  jobs: Jobs;
  /** How each of them stands in the file. */
  texts: Map<Job, Buffer>;
}

/**
 * Reads the file as it was written here. What happened in each job, which is nearly all of a file that
 * has grown for months, is left for when somebody asks. Nothing where anything is unusual.
 */
export async function readOwnJobs(document: Buffer): Promise<OwnJobs | undefined> {
  const pause = createPauses();
  const texts = new Map<Job, Buffer>();
  try {
    // Where the document can't be cut there are no records, and the empty map leads to undefined
    // below.
    for (const text of cutDocument("jobs", document)?.records ?? []) {
      texts.set(readJob(text), text);
      await pause();
    }
  } catch {
    return undefined;
  }
  // Reconciling answers a new object for each job that it changes, so `texts`, keyed by the parsed
  // one, has no entry for it. That is right: its old bytes no longer tell its state.
  return texts.size > 0 ? { jobs: reconcileJobsAfterLoad([...texts.keys()]), texts } : undefined;
}

/** The last field of a record with events, and what comes before it. */
const EVENTS = '\n      "events": [\n';

/**
 * Parses the record up to its events at once and wraps the remainder in a function. JSON allows no
 * raw line break inside a string, so the marker can't match within a title or a failure text.
 */
function readJob(text: Buffer): Job {
  const end = text.indexOf(EVENTS);
  if (end < 0) return parseJob(JSON.parse(text.toString("utf8")));
  // The head ends in the comma that stood before the events. `{"jobId": "a",` loses it and gains a
  // brace, giving `{"jobId": "a"}`.
  const job = parseJob(JSON.parse(`${text.toString("utf8", 0, end).replace(/,$/, "")}}`));
  // The tail still has the record's own closing brace, so one opening brace makes it an object. If
  // no array of events comes out of it, the list is empty.
  const read = () => list(parsedObject(`{${text.toString("utf8", end)}`)?.events);
  return { ...job, events: sleepingList(() => read().flatMap(parseJobEvent)) };
}

function parseJob(row: unknown): Job {
  if (!isPlainObject(row)) throw new Error("invalid-row");
  const { jobId, projectId, conversationId, state } = row;
  // Ids and state are the fields without a fallback: other jobs, the project and the conversation
  // are found through them.
  const named = [jobId, projectId, conversationId].every((id) => text(id) !== "");
  if (!named || !isOneOf(state, JOB_STATES)) throw new Error("invalid-row");

  const { kind, subagentDecision, childJobIds, tokenUsage } = row;
  // Parsed at once here. A record that readJob has cut has no events at this point and gets its
  // list afterwards.
  const events = list(row.events).flatMap(parseJobEvent);
  return {
    jobId: text(jobId),
    projectId: text(projectId),
    conversationId: text(conversationId),
    providerId: text(row.providerId),
    model: cleanModel(text(row.model)),
    title: durableJobText(text(row.title), 160) || "Agent job",
    state,
    createdAt: wholeNumber(row.createdAt),
    startedAt: wholeNumber(row.startedAt),
    completedAt: wholeNumber(row.completedAt),
    failure: durableJobText(text(row.failure)),
    changedFiles: distinct(list(row.changedFiles).map((path) => durableJobPath(text(path)))),
    ...whereKnown({
      kind: isOneOf(kind, ["turn", "subagent"] as const) ? kind : undefined,
      parentJobId: durableJobText(text(row.parentJobId), 160) || undefined,
      providerSessionId: durableJobText(text(row.providerSessionId), 160) || undefined,
      childJobIds: Array.isArray(childJobIds)
        ? distinct(childJobIds.map((id) => durableJobText(text(id).trim(), 80)))
        : undefined,
      subagentDecision: isOneOf(subagentDecision, ["allowed", "denied"] as const)
        ? subagentDecision
        : undefined,
      tokenUsage: isPlainObject(tokenUsage)
        ? cleanUsage({ tokensIn: 0, tokensOut: 0, tokensTotal: 0, ...tokenUsage })
        : undefined,
      memoryContext: parseMemoryContext(row.memoryContext),
      events: events.length > 0 ? events : undefined,
    }),
  };
}

/**
 * The names of the fields that may be undefined: `title: string` maps to never and drops out,
 * `kind?:` stays. whereKnown demands each of these names, so a new optional field of Job fails to
 * compile until parseJob reads it.
 */
type OptionalField = {
  [Name in keyof Job]-?: undefined extends Job[Name] ? Name : never;
}[keyof Job];

/** Takes every field that a job may lack: one that nobody reads would be gone after a start. */
function whereKnown(fields: { [Name in OptionalField]: Job[Name] | undefined }): Partial<Job> {
  const known: Record<string, unknown> = {};
  // Tests for undefined and not for falsy values, so an empty `childJobIds` is kept.
  for (const [name, value] of Object.entries(fields)) if (value !== undefined) known[name] = value;
  return known;
}

/**
 * Answers one event or none, for flatMap: a damaged event disappears without costing the job.
 */
function parseJobEvent(event: unknown): JobEvent[] {
  if (!isPlainObject(event) || !isOneOf(event.kind, JOB_EVENT_KINDS)) return [];
  const label = durableJobLabel(text(event.label), 180);
  return label === "" ? [] : [{ at: wholeNumber(event.at), kind: event.kind, label }];
}

/**
 * Without a known status the context is dropped and the job stays. Numbers are cleaned here, texts
 * in durableMemoryContext.
 */
function parseMemoryContext(value: unknown): MemoryContext | undefined {
  if (!isPlainObject(value) || !isOneOf(value.status, MEMORY_STATUSES)) return undefined;
  const rejected = isPlainObject(value.rejected) ? value.rejected : {};
  return durableMemoryContext({
    status: value.status,
    estimatedTokens: wholeNumber(value.estimatedTokens),
    tokenBudget: wholeNumber(value.tokenBudget),
    candidatesFound: wholeNumber(value.candidatesFound),
    items: list(value.items)
      .filter(isPlainObject)
      .map(({ id, title, kind, sourceType, stale }) => ({
        id: text(id),
        title: text(title),
        kind: text(kind),
        sourceType: text(sourceType),
        stale: stale === true,
      })),
    rejected: Object.fromEntries(
      Object.entries(rejected).map(([reason, count]) => [reason, wholeNumber(count)]),
    ),
    failure: text(value.failure),
  });
}

/**
 * What ran when Vantor ended will never be heard of again. Sub-agents of a turn that the user had
 * cancelled have stopped with it.
 */
function reconcileJobsAfterLoad(jobs: Jobs): Jobs {
  // Holds the states as the file has them, so the result doesn't depend on whether a parent or its
  // child is handled first.
  const byId = new Map(jobs.map((job) => [job.jobId, job]));
  return jobs.map((job) => {
    // "unknown" is included because an earlier start may have given a sub-agent that state.
    const stoppable = job.kind === "subagent" && (isOpenJob(job) || job.state === "unknown");
    const ended = stoppable ? endedAncestor(job, byId) : undefined;
    if (ended) {
      // An ancestor without an end time has 0 here, and the sub-agent's own start then stands in.
      const completedAt = ended.completedAt || job.startedAt;
      return { ...job, state: "stopped", failure: "", completedAt };
    }
    // A job that waits for input is not in this list and keeps its state.
    const ranOn = ["queued", "running", "waiting_for_approval"].includes(job.state);
    return ranOn ? { ...job, state: "unknown", completedAt: 0 } : job;
  });
}

/**
 * Climbs the parent links to the nearest job that was canceled or stopped. One that succeeded or
 * failed is passed over, and the climb goes on above it. The visited set ends a circle of links,
 * and a missing parent ends the climb with undefined.
 */
function endedAncestor(job: Job, byId: ReadonlyMap<string, Job>): Job | undefined {
  const visited = new Set([job]);
  let ancestor = byId.get(job.parentJobId ?? "");
  while (ancestor && !visited.has(ancestor)) {
    if (ancestor.state === "canceled" || ancestor.state === "stopped") return ancestor;
    visited.add(ancestor);
    ancestor = byId.get(ancestor.parentJobId ?? "");
  }
  return undefined;
}

function text(value: unknown): string {
  return typeof value === "string" ? value : "";
}

function list(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/**
 * Keeps the first of equal texts in their order and drops empty ones, which is what the cleaners
 * leave of unusable values.
 */
function distinct(texts: readonly string[]): string[] {
  return [...new Set(texts)].filter(Boolean);
}

/*
 * Builds a readable account of a job: titled sections of text lines, the changed files that may be
 * shown, and a note when hardly anything was recorded. The same inspection feeds the open card and
 * the copied log, and the log passes its lines through a further filter. Missing data is spelled
 * out as "Not recorded" or its line is left out, so a reader can tell an unknown value from a real
 * zero. Memory objects are counted by distinct id, though each supplied item gets its own line.
 */
import { durableJobPath, durableJobText } from "../../common/durable-text";
import type { Job, JobEvent, MemoryContext } from "../../common/jobs";
import {
  compactCount,
  jobDurationLabel,
  jobProviderLabel,
  jobStateLabel,
  jobTimestampLabel,
} from "./job-texts";

interface JobInspection {
  sections: { title: string; lines: string[] }[];
  /** The changed files that may be shown. */
  files: string[];
  /** Says so when nearly nothing is known. */
  note?: string;
}

/**
 * States missing here, such as unknown, get no outcome line. Both canceled and stopped read
 * "canceled".
 */
const OUTCOMES: Partial<Record<Job["state"], string>> = {
  canceled: "canceled",
  stopped: "canceled",
  succeeded: "succeeded",
  failed: "failed",
  waiting_for_approval: "waiting for approval",
  waiting_for_input: "waiting for input",
};

const UNKNOWN = "Not recorded";
const LINE_LENGTH = 512;

export function jobInspection(job: Job, nowSeconds: number): JobInspection {
  const failure = job.state === "failed" ? job.failure.trim() : "";
  // A path that comes back empty is dropped, and a repeated one stays at its first place. The
  // Context section counts the raw list instead, so its number can be higher.
  const files = [...new Set(job.changedFiles.map(durableJobPath).filter(Boolean))];
  const sections = [
    { title: "Overview", lines: overviewLines(job, nowSeconds) },
    { title: "Execution history", lines: executionHistoryLines(job.events) },
    { title: "Context", lines: contextLines(job) },
    { title: "Memory", lines: memoryLines(job.memoryContext) },
    ...(failure ? [{ title: "Failure", lines: [failure] }] : []),
  ];
  // Any one of these is enough to leave out the note. An empty event list counts as little as a
  // missing one, and so do files that were all dropped above.
  const isKnown =
    [job.model.trim(), failure, job.memoryContext, job.subagentDecision, job.tokenUsage].some(
      Boolean,
    ) ||
    job.kind === "subagent" ||
    [files, job.events ?? [], job.childJobIds ?? []].some((list) => list.length > 0);
  const note = "Detailed telemetry was not recorded for this job.";
  return { sections, files, ...(!isKnown && { note }) };
}

function overviewLines(job: Job, nowSeconds: number) {
  const { state, kind, parentJobId, startedAt, completedAt, providerId, tokenUsage } = job;
  const { subagentDecision, childJobIds = [] } = job;
  const duration = jobDurationLabel(job, nowSeconds);
  const model = job.model.trim();
  const outcome = OUTCOMES[state];
  // Each line stands beside the value that decides whether it is kept. The texts are built first,
  // so an absent value may put "undefined" into one, but the filter below removes that line. A
  // count of 0 child jobs is dropped the same way.
  const lines: [unknown, string][] = [
    [true, `Status: ${jobStateLabel(state)}`],
    [kind === "subagent", "Kind: Sub-agent"],
    [parentJobId, `Parent job: ${parentJobId}`],
    [true, `Started: ${jobTimestampLabel(startedAt)}`],
    [true, `Completed: ${jobTimestampLabel(completedAt)}`],
    [duration, `Duration: ${duration}`],
    [true, `Provider: ${jobProviderLabel(providerId)}`],
    [model, `Model: ${model}`],
    [subagentDecision, `Sub-agent decision: ${subagentDecision}`],
    [childJobIds.length, `Child jobs: ${childJobIds.length}`],
    [
      tokenUsage,
      `Tokens: ${tokenUsage?.tokensTotal} total · ${tokenUsage?.tokensIn} input · ${tokenUsage?.tokensOut} output`,
    ],
    [outcome, `Outcome: ${outcome}`],
  ];
  return lines.filter(([isKnown]) => isKnown).map(([, line]) => line);
}

function executionHistoryLines(events: JobEvent[] | undefined) {
  // A missing list means that nothing was recorded, an empty one that there was nothing to record.
  // The two have to stay apart.
  if (!events) return ["Execution history was not recorded for this job."];
  if (events.length === 0) return ["No execution events were recorded."];
  return events.map(({ at, label }) => `${jobTimestampLabel(at)}  ${label}`);
}

function contextLines({ memoryContext, changedFiles }: Job) {
  // With a memory context, a count of 0 is shown as 0. Changed files differ: an empty list reads
  // "Not recorded", because the list alone cannot tell whether files were tracked.
  const objects = memoryContext ? distinctMemoryObjects(memoryContext) : UNKNOWN;
  return [
    `Total  ${UNKNOWN}`,
    `Provider cached input  ${UNKNOWN}`,
    memoryContextLine(memoryContext),
    `Injected objects  ${objects}`,
    `Files inspected  ${UNKNOWN}`,
    `Files changed  ${changedFiles.length || UNKNOWN}`,
    "Conversation / history  Not separately reported",
    "Project instructions  Not separately reported",
    "Workspace Knowledge  See Memory audit",
    "Broker context  Not separately reported",
  ];
}

function memoryContextLine(memory: MemoryContext | undefined) {
  if (!memory) return `Memory context  ${UNKNOWN}`;
  // In any other status the estimate is ignored and 0 is shown.
  if (memory.status !== "supplied") return "Memory context  0";
  return `Memory context (est.)  ${compactCount(memory.estimatedTokens)}`;
}

function memoryLines(memory: MemoryContext | undefined) {
  const status = memory?.status.replaceAll("_", " ") ?? UNKNOWN;
  return [
    `Automatic lookup  ${status}`,
    `Context injected  ${injected(memory)}`,
    `Queries  ${UNKNOWN}`,
    `Objects read  ${UNKNOWN}`,
    `Relationships  ${UNKNOWN}`,
    `Objects written  ${UNKNOWN}`,
    ...(memory ? memoryDetails(memory) : []),
  ];
}

function injected(memory: MemoryContext | undefined) {
  if (!memory) return UNKNOWN;
  // Kept apart from a missing context: here it is recorded that memory could not be used.
  if (memory.status === "unavailable") return "unavailable";
  const tokens = compactCount(memory.estimatedTokens);
  return `${distinctMemoryObjects(memory)} objects / ${tokens} est. tokens`;
}

function memoryDetails(memory: MemoryContext) {
  const { failure, items, candidatesFound, tokenBudget, rejected } = memory;
  const objects = items.map(({ kind, sourceType, title, stale }) => {
    // A blank source gives an empty string, so the slash goes with it. A blank kind with source
    // "note" and title "Door password" starts "Memory / note: Door password".
    const source = sourceType.trim() && ` / ${sourceType}`;
    const warning = stale ? " · verify current source" : "";
    return `${kind.trim() || "Memory"}${source}: ${title} · primary agent${warning}`;
  });
  // Sorted by the raw reason, so the order does not depend on how the record was filled. With
  // too_large 1, stale 2 and none 0, the lines are "stale  2" and then "too large  1".
  const excluded = Object.entries(rejected)
    .filter(([, count]) => count > 0)
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([reason, count]) => `Excluded · ${reason.replaceAll("_", " ")}  ${count}`);
  const search = [
    `Candidates  ${candidatesFound}`,
    `Selected  ${distinctMemoryObjects(memory)}`,
    `Budget  ${compactCount(tokenBudget)} estimated tokens`,
    ...excluded,
  ];
  // The failure comes first, and a blank one is filtered out. When no candidates were found the
  // whole search part is left out, exclusions included.
  return [failure.trim(), ...objects, ...(candidatesFound > 0 ? search : [])].filter(Boolean);
}

function distinctMemoryObjects({ items }: MemoryContext) {
  // Ids are compared without surrounding blanks, so "m" and " m " are one object. Items with a
  // blank id are not counted, although memoryDetails still lists them.
  return new Set(items.map(({ id }) => id.trim()).filter(Boolean)).size;
}

/** The memory objects that the job was given, each once. */
export function jobMemoryReferences({ memoryContext }: Job): { id: string; label: string }[] {
  const references = new Map<string, string>();
  for (const { id, kind, title } of memoryContext?.items ?? []) {
    const name = id.trim();
    // The first item with an id sets the label, and later ones are skipped. The same rule for ids
    // as in distinctMemoryObjects keeps the number of links equal to the number of objects.
    if (name === "" || references.has(name)) continue;
    // A blank title falls back to the id, so the label still names something.
    references.set(name, `${kind.trim() || "Memory"}: ${title.trim() || name}`);
  }
  return [...references].map(([id, label]) => ({ id, label }));
}

/** The whole inspection as text. A line that speaks of secrets is left out, the others stay. */
export function formatJobInspectionCopy(job: Job, nowSeconds: number): string {
  const { sections, files, note } = jobInspection(job, nowSeconds);
  // The section titles are fixed words and go in as they are. Title, id and lines come from the
  // job and are filtered one by one; the files have already been through durableJobPath.
  const blocks = [
    [`Job: ${durableJobText(job.title, 160)}`, `Job id: ${durableJobText(job.jobId, 80)}`],
    ...sections.map(({ title, lines }) => [
      title,
      ...lines.map((line) => durableJobText(line, LINE_LENGTH)),
    ]),
    ...(files.length > 0 ? [["Changed files", ...files]] : []),
    ...(note ? [[note]] : []),
  ];
  // Lines of a block are joined by one line break and blocks by two, which leaves an empty line
  // between sections.
  return blocks
    .map((lines) => lines.join("\n"))
    .join("\n\n")
    .trim();
}

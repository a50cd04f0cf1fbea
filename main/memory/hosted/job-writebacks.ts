import { join } from "node:path";
import { createJsonStore } from "../../../base/json-store";
import { isPlainObject, isString } from "../../../common/checks";
import type { Job } from "../../../common/jobs";
import { promptHasSecretMaterial } from "../secret-material";

/** What is told of a job that has succeeded. */
export interface JobMemoryWriteback {
  jobId: string;
  project: string;
  title: string;
  summary: string;
  /** JSON text: the job, and how it ended. */
  sourceRef: string;
}

const JOB_SUMMARY = "Completed successfully.";
/** Nobody may ever fetch them. */
const KEPT = 1000;

export type JobWritebacks = ReturnType<typeof createJobWritebacks>;

/** The queue of job summaries for the hosted memory, in `job-memory-writeback.json`. */
export function createJobWritebacks(userDataRoot: string) {
  const store = createJsonStore<JobMemoryWriteback[]>({
    path: join(userDataRoot, "job-memory-writeback.json"),
    parse: parseWritebacks,
    empty: () => [],
    broken: "never",
  });

  return {
    load: store.load,
    /** A job that is queued already moves to the end. */
    async add(job: Job): Promise<void> {
      const added = writebackOf(job);
      if (!added) return;
      await store.update((queue) =>
        [...queue.filter(({ jobId }) => jobId !== added.jobId), added].slice(-KEPT),
      );
    },
    /** Entries that were queued again meanwhile stay. */
    async remove(done: readonly JobMemoryWriteback[]): Promise<void> {
      const isDone = (one: JobMemoryWriteback) =>
        done.some(({ jobId, title }) => jobId === one.jobId && title === one.title);
      await store.update((queue) => queue.filter((each) => !isDone(each)));
    },
  };
}

function writebackOf({ state, ...job }: Job): JobMemoryWriteback | undefined {
  const jobId = job.jobId.trim();
  const project = job.projectId.trim();
  const title = job.title.trim().slice(0, 200);
  const isComplete = [jobId, project, title].every((text) => text !== "");
  if (state !== "succeeded" || !isComplete || isTitleBlocked(title)) return undefined;
  const sourceRef = JSON.stringify({ jobId, outcome: "succeeded", validation: [] });
  return { jobId, project, title, summary: JOB_SUMMARY, sourceRef };
}

/** Titles are the user's own words. */
function isTitleBlocked(title: string): boolean {
  return (
    /password|private key|access_token|api_key|secret=/i.test(title) ||
    promptHasSecretMaterial(title)
  );
}

/** Leaves out what this version would not have queued. */
function parseWritebacks(value: unknown): JobMemoryWriteback[] {
  if (!Array.isArray(value)) throw new Error("Not a queue of job summaries");
  const queue = new Map<string, JobMemoryWriteback>();
  for (const each of value.filter(isPlainObject)) {
    const { jobId, project, title, summary, sourceRef } = each;
    if (![jobId, project, title, sourceRef].every(isString)) continue;
    const writeback = { jobId, project, title, summary, sourceRef } as JobMemoryWriteback;
    const isOurs =
      [writeback.jobId, writeback.project, writeback.title].every((text) => text !== "") &&
      summary === JOB_SUMMARY &&
      !/[/\\]/.test(writeback.sourceRef) &&
      !isTitleBlocked(writeback.title);
    if (isOurs && !queue.has(writeback.jobId)) queue.set(writeback.jobId, writeback);
  }
  return [...queue.values()];
}

import { join } from "node:path";
import { AtomicStoreRecoveryError } from "../../../base/atomic-file";
import { loadOnce } from "../../../base/load-once";
import { quietly } from "../../../base/quietly";
import { createStateFile } from "../../../base/state-file";
import { isOpenJob, type Job, type JobEvent } from "../../../common/jobs";
import { createListDocument, isWritten } from "../list-document";
import type { SubagentChange } from "../turns/provider-adapter";
import {
  appendJobEvent,
  beginJob,
  type JobEnd,
  type JobStart,
  type Jobs,
  jobsForProject,
  noteJobFiles,
  settleJob,
  syncOpenJobStateFromPhase,
  upsertSubagentJob,
} from "./job-changes";
import { parseJobStore, readOwnJobs } from "./jobs-parser";

interface JobsInput {
  userDataRoot: string;
  /** Soon after a change, and once for many. */
  onChange?(): void;
  /** A job has just succeeded. */
  onSettled?(job: Job): void;
}

/** Windows show what happens long before a file that has grown for years is written. */
const TELL_MS = 100;
const READ_AGAIN_MS = 5000;

export type JobsStore = ReturnType<typeof createJobsSession>;

/**
 * The record of every turn that ran in a project, and of its sub-agents, in `jobs.json`. A store
 * that was broken stays shut until Vantor starts again.
 */
export function createJobsSession({ userDataRoot, onChange, onSettled }: JobsInput) {
  const path = join(userDataRoot, "jobs.json");
  const { documentOf, adopt } = createListDocument<Job>("jobs", inFileOrder);
  const file = createStateFile<Jobs>({
    path,
    current: () => jobs,
    serialize: (all) => documentOf({}, all),
  });
  const stored = loadOnce({
    path,
    parse: parseJobStore,
    async readOwn(content) {
      const own = await readOwnJobs(content);
      for (const [job, text] of own?.texts ?? []) adopt(job, text);
      return own?.jobs;
    },
    recoveryText: (reason, copy) =>
      `The jobs store was corrupt (${reason}) and was preserved for recovery at ${copy}.`,
  });
  let jobs: Jobs | undefined;
  let isTelling = false;
  /** As earlier runs have left them. One that waits for its user may do so for ever. */
  let leftBehind: ReadonlySet<Job> = new Set();
  /** Changes that came while the file could not be read, in their order. */
  const waiting: (() => void)[] = [];
  let readFailure: unknown;
  let readAgain: NodeJS.Timeout | undefined;

  /** Every job there is now: whoever waited for the load finds what others changed since. */
  async function all(): Promise<Jobs> {
    if (!jobs) await ready();
    return jobs ?? [];
  }

  async function ready() {
    const { stored: known = [], content } = await stored();
    if (jobs) return;
    if (!content || isWritten(documentOf({}, known), content)) file.adopt(known);
    jobs = known;
    leftBehind = new Set(known);
    clearInterval(readAgain);
    for (const goOn of waiting.splice(0)) goOn();
    // Whoever waits for the load goes on at once: others would overtake them meanwhile.
    void quietly(file.save);
  }

  async function change(apply: (current: Jobs) => Jobs): Promise<void> {
    const take = () => {
      jobs = apply(jobs ?? []);
      tellSoon();
    };
    try {
      if (!jobs) await ready();
    } catch (error) {
      if (error instanceof AtomicStoreRecoveryError) throw error;
      readFailure = error;
      readAgain ??= setInterval(() => ready().catch(() => undefined), READ_AGAIN_MS).unref();
      return new Promise((done) => waiting.push(() => done(take())));
    }
    take();
  }

  function tellSoon() {
    if (isTelling) return;
    isTelling = true;
    setTimeout(() => {
      isTelling = false;
      onChange?.();
    }, TELL_MS).unref();
  }

  /** Progress of a running job, of which there can be much. Nobody waits for it. */
  async function note(apply: (current: Jobs) => Jobs): Promise<void> {
    await change(apply);
    file.saveSoon();
  }

  return {
    all,
    list: async (projectId: string | null): Promise<Job[]> =>
      jobsForProject(await all(), projectId),

    history: async (jobId: string): Promise<JobEvent[] | null> =>
      (await all()).find((job) => job.jobId === jobId)?.events ?? null,

    /** In any project, since this start. */
    hasOpen: async (): Promise<boolean> =>
      (await all()).some((job) => isOpenJob(job) && !leftBehind.has(job)),

    async begin(start: JobStart): Promise<void> {
      const now = nowSeconds();
      await change((current) => beginJob(current, start, now));
      await file.save();
    },

    /** Answers the sub-agents that stopped with the turn. */
    async settle(end: JobEnd): Promise<Job[]> {
      const now = nowSeconds();
      let changed: Job[] = [];
      await change((before) => {
        const after = settleJob(before, end, now);
        changed = after.filter((job, index) => job !== before[index]);
        return after;
      });
      await file.save();
      for (const job of changed) if (job.state === "succeeded") tellSettled(job);
      return changed.filter(({ kind, state }) => kind === "subagent" && state === "stopped");
    },

    noteFiles: (conversationId: string, files: readonly string[]) =>
      note((current) => noteJobFiles(current, conversationId, files)),
    noteEvent: (conversationId: string, event: JobEvent) =>
      note((current) => appendJobEvent(current, conversationId, event)),
    notePhase: (conversationId: string, phase: string, busy: boolean) =>
      note((current) => syncOpenJobStateFromPhase(current, conversationId, phase, busy)),

    /** Nothing when the sub-agent belongs to no running turn. */
    async noteSubagent(conversationId: string, report: SubagentChange): Promise<Job | undefined> {
      let job: Job | undefined;
      await change((current) => {
        const result = upsertSubagentJob(current, conversationId, report, nowSeconds());
        job = result.job;
        return result.jobs;
      });
      await file.save();
      return job;
    },

    /** Settles when nothing waits for the disk any longer. */
    async idle(): Promise<void> {
      if (waiting.length > 0) await ready();
      await file.save();
    },
    /** Why the last changes are not on the disk. Nothing when they are. */
    failure: () => (waiting.length > 0 ? readFailure : file.failure()),
  };

  function tellSettled(job: Job) {
    try {
      onSettled?.(job);
    } catch (error) {
      console.warn("A settled job could not be passed on", error);
    }
  }
}

function nowSeconds() {
  return Math.floor(Date.now() / 1000);
}

/**
 * In the order of the file. One that is missing here would be lost on the disk. The events come behind
 * all of them, since a start leaves them unread.
 */
const FIELDS: Record<Exclude<keyof Job, "events">, "always" | "where known"> = {
  jobId: "always",
  projectId: "always",
  conversationId: "always",
  providerId: "always",
  model: "always",
  title: "always",
  state: "always",
  createdAt: "always",
  startedAt: "always",
  completedAt: "always",
  failure: "always",
  changedFiles: "always",
  kind: "where known",
  parentJobId: "where known",
  providerSessionId: "where known",
  childJobIds: "where known",
  subagentDecision: "where known",
  tokenUsage: "where known",
  memoryContext: "where known",
};

function inFileOrder(job: Job): Partial<Job> {
  const fields = Object.entries({ ...FIELDS, events: "where known" }) as [keyof Job, string][];
  const stored = fields.filter(([name, rule]) => rule === "always" || job[name]);
  return Object.fromEntries(stored.map(([name]) => [name, job[name]]));
}

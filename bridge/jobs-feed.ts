import { JOBS_AT_ONCE, type Job, type JobsPush } from "../common/jobs";
import { JOBS_EVENT_CHANNEL, JOBS_LIST_CHANNEL, JOBS_MORE_CHANNEL } from "./channels";
import type { BridgeTransport, Operation } from "./operations";

interface JobsFeed {
  list(): Promise<Job[]>;
  listen(listener: (jobs: Job[]) => void): void;
}

const feeds = new WeakMap<BridgeTransport, JobsFeed>();

/** The list and what is pushed later belong together. */
function feedOf(transport: BridgeTransport): JobsFeed {
  const feed = feeds.get(transport) ?? createJobsFeed(transport);
  feeds.set(transport, feed);
  return feed;
}

export const listJobs: Operation<JobsFeed["list"]> = (transport) => feedOf(transport).list;
export const onJobs: Operation<JobsFeed["listen"]> = (transport) => feedOf(transport).listen;

/** Puts the pieces together: listeners always get the whole list. */
function createJobsFeed(transport: BridgeTransport): JobsFeed {
  const listeners: ((jobs: Job[]) => void)[] = [];
  /** In the list's order. Where nothing stands beside an id, the job itself is still to come. */
  let jobs = new Map<string, Job | undefined>();

  /** False when this page lacks what was pushed before it was there. */
  function take(push: JobsPush): boolean {
    const { order, changed } = Array.isArray(push)
      ? { order: push.map(({ jobId }) => jobId), changed: push }
      : push;
    if (order) jobs = new Map(order.map((id) => [id, jobs.get(id)]));
    for (const job of changed) {
      if (!jobs.has(job.jobId)) return false;
      jobs.set(job.jobId, job);
    }
    return true;
  }

  async function whole(): Promise<Job[]> {
    for (;;) {
      const missing = [...jobs].flatMap(([id, job]) => (job ? [] : id));
      if (missing.length === 0) return [...jobs.values()] as Job[];
      const jobIds = missing.slice(0, JOBS_AT_ONCE);
      const answer = (await transport.request(JOBS_MORE_CHANNEL, { jobIds })) as Job[];
      const found = new Map(answer.map((job) => [job.jobId, job]));
      for (const id of jobIds) {
        // What was pushed in the meantime is newer.
        if (!jobs.has(id) || jobs.get(id)) continue;
        const job = found.get(id);
        if (job) jobs.set(id, job);
        else jobs.delete(id);
      }
    }
  }

  async function list() {
    take((await transport.request(JOBS_LIST_CHANNEL, undefined)) as JobsPush);
    return whole();
  }

  async function tell(push: JobsPush) {
    const all = await (take(push) ? whole() : list());
    for (const listener of listeners) listener(all);
  }

  transport.listen(JOBS_EVENT_CHANNEL, (push) => void tell(push as JobsPush).catch(console.warn));
  return { list, listen: (listener) => void listeners.push(listener) };
}

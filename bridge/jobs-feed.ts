import type { Job, JobsPush } from "../common/jobs";
import { JOBS_EVENT_CHANNEL, JOBS_LIST_CHANNEL } from "./channels";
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

/** Puts the pushed pieces together again: listeners always get the whole list. */
function createJobsFeed(transport: BridgeTransport): JobsFeed {
  const listeners: ((jobs: Job[]) => void)[] = [];
  let jobs: Job[] = [];
  /** Where each of them stands in the list. */
  let places = new Map<string, number>();

  function takeAll(all: Job[]) {
    jobs = all;
    places = new Map(all.map(({ jobId }, at) => [jobId, at]));
  }

  function knownJob(id: string): Job[] {
    const at = places.get(id);
    return at === undefined ? [] : jobs.slice(at, at + 1);
  }

  /** False when this page lacks what was pushed before it was there. */
  function takeNews({ order, changed }: Exclude<JobsPush, Job[]>): boolean {
    if (order) {
      const fresh = new Map(changed.map((job) => [job.jobId, job]));
      takeAll(order.flatMap((id) => fresh.get(id) ?? knownJob(id)));
      return jobs.length === order.length;
    }
    // While an agent works this happens all the time: after years the list is long.
    jobs = [...jobs];
    for (const job of changed) {
      const at = places.get(job.jobId);
      if (at === undefined) return false;
      jobs[at] = job;
    }
    return true;
  }

  async function list() {
    takeAll((await transport.request(JOBS_LIST_CHANNEL, undefined)) as Job[]);
    return jobs;
  }

  async function take(push: JobsPush) {
    if (Array.isArray(push)) takeAll(push);
    else if (!takeNews(push)) await list();
    for (const listener of listeners) listener(jobs);
  }

  transport.listen(JOBS_EVENT_CHANNEL, (push) => void take(push as JobsPush).catch(console.warn));
  return { list, listen: (listener) => void listeners.push(listener) };
}

import type { Job, JobsPush } from "../common/jobs";
import { JOBS_EVENT_CHANNEL, JOBS_LIST_CHANNEL } from "./channels";
import type { Operation } from "./operations";

/** Puts the pushed pieces together again: listeners always get the whole list. */
export const onJobs: Operation<(listener: (jobs: Job[]) => void) => void> = (transport) => {
  const listeners: ((jobs: Job[]) => void)[] = [];
  let known = new Map<string, Job>();

  function tell(jobs: Job[]) {
    known = new Map(jobs.map((job) => [job.jobId, job]));
    for (const listener of listeners) listener(jobs);
  }

  async function take(push: JobsPush) {
    if (Array.isArray(push)) return tell(push);
    const { changed, order = [...known.keys()] } = push;
    // A page that was not there from the beginning lacks what was pushed before.
    const isWhole = push.order !== undefined || changed.every(({ jobId }) => known.has(jobId));
    for (const job of changed) known.set(job.jobId, job);
    const jobs = order.flatMap((id) => known.get(id) ?? []);
    tell(
      isWhole && jobs.length === order.length
        ? jobs
        : ((await transport.request(JOBS_LIST_CHANNEL, undefined)) as Job[]),
    );
  }

  transport.listen(JOBS_EVENT_CHANNEL, (push) => void take(push as JobsPush).catch(console.warn));
  return (listener) => {
    listeners.push(listener);
  };
};

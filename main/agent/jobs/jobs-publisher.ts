import type { Job, JobsPush } from "../../../common/jobs";

/** Answers what the windows don't know yet; nothing when there is nothing new. */
export function createJobsPublisher(): (jobs: readonly Job[]) => JobsPush | undefined {
  let last: readonly Job[] | undefined;
  return (jobs) => {
    const before = last;
    last = jobs;
    if (!before) return [...jobs];
    // Jobs are never changed in place.
    const known = new Set(before);
    const changed = jobs.filter((job) => !known.has(job));
    const isSame = changed.length === 0 && jobs.length === before.length;
    return isSame ? undefined : { order: jobs.map(({ jobId }) => jobId), changed };
  };
}

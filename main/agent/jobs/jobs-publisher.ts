import { type Job, type JobsPush, listedJob } from "../../../common/jobs";

/** Answers what the windows don't know yet; nothing when there is nothing new. */
export function createJobsPublisher(): (jobs: readonly Job[]) => JobsPush | undefined {
  let last: readonly Job[] | undefined;
  return (jobs) => {
    const before = last;
    last = jobs;
    if (!before) return jobs.map(listedJob);
    // Jobs are never changed in place.
    const known = new Set(before);
    const changed = jobs.filter((job) => !known.has(job));
    const hasMoved = jobs.length !== before.length || jobs.some(isElsewhere(before));
    if (changed.length === 0 && !hasMoved) return undefined;
    return {
      ...(hasMoved && { order: jobs.map(({ jobId }) => jobId) }),
      changed: changed.map(listedJob),
    };
  };
}

const isElsewhere = (before: readonly Job[]) => (job: Job, index: number) =>
  job.jobId !== before[index]?.jobId;

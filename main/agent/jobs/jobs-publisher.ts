import { JOBS_AT_ONCE, type JobsPush, listedJob } from "../../../common/jobs";
import { type Jobs, jobsForProject } from "./job-changes";

/**
 * Tells the windows of a project's jobs: each of them asks for the list once, and then all get what is
 * new. That is looked for several times a second, so the order of all jobs is found anew only where it
 * has changed.
 */
export function createJobsPublisher() {
  /** What every window knows that has asked; a newer one may know more. */
  let last: { jobs: Jobs; projectId: string | null } | undefined;

  function whole(jobs: Jobs, projectId: string | null): JobsPush {
    const ofProject = jobsForProject(jobs, projectId);
    const first = ofProject.slice(0, JOBS_AT_ONCE).map(listedJob);
    return first.length === ofProject.length ? first : { order: idsOf(ofProject), changed: first };
  }

  return {
    hasListeners: () => last !== undefined,

    list(jobs: Jobs, projectId: string | null): JobsPush {
      last ??= { jobs, projectId };
      return whole(jobs, projectId);
    },

    /** Nothing when there is nothing new. */
    news(jobs: Jobs, projectId: string | null): JobsPush | undefined {
      const before = last;
      last = { jobs, projectId };
      if (before?.projectId !== projectId) return whole(jobs, projectId);
      // Jobs are never changed in place, nor do they change places.
      const changed = jobs.filter((job, at) => job !== before.jobs[at]);
      const ofProject = changed.filter((job) => job.projectId === projectId).map(listedJob);
      const hasMoved =
        jobs.length !== before.jobs.length ||
        changed.some((job) => job.childJobIds !== before.jobs[jobs.indexOf(job)]?.childJobIds);
      if (!hasMoved) return ofProject.length > 0 ? { changed: ofProject } : undefined;
      return { order: idsOf(jobsForProject(jobs, projectId)), changed: ofProject };
    },
  };
}

const idsOf = (jobs: Jobs) => jobs.map(({ jobId }) => jobId);

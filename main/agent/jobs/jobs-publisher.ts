import { type JobsPush, listedJob } from "../../../common/jobs";
import { type Jobs, jobsForProject } from "./job-changes";

/**
 * Answers what the windows don't know yet of a project's jobs; nothing when there is nothing new. This
 * is asked several times a second, so the order of all jobs is found anew only where it has changed.
 */
export function createJobsPublisher(): (
  jobs: Jobs,
  projectId: string | null,
) => JobsPush | undefined {
  let last: { jobs: Jobs; projectId: string | null } | undefined;
  return (jobs, projectId) => {
    const before = last;
    last = { jobs, projectId };
    if (before?.projectId !== projectId) return jobsForProject(jobs, projectId).map(listedJob);
    // Jobs are never changed in place, nor do they change places.
    const changed = jobs.filter((job, at) => job !== before.jobs[at]);
    const ofProject = changed.filter((job) => job.projectId === projectId).map(listedJob);
    const hasMoved =
      jobs.length !== before.jobs.length ||
      changed.some((job) => job.childJobIds !== before.jobs[jobs.indexOf(job)]?.childJobIds);
    if (!hasMoved) return ofProject.length > 0 ? { changed: ofProject } : undefined;
    return { order: jobsForProject(jobs, projectId).map(({ jobId }) => jobId), changed: ofProject };
  };
}

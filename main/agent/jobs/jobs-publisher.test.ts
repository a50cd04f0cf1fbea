/*
 * Feeds a jobs publisher with changing lists and passes its messages to pages that stand in for
 * windows. A page runs the client code of the feed over a fake transport: what the publisher sends
 * is pushed in, and what the page asks for is answered by a function of the test. The checks
 * compare the list that a page ends up showing with the true one, and count how much was sent for
 * it.
 */
import { expect, test } from "vitest";
import { JOBS_LIST_CHANNEL } from "../../../bridge/channels";
import { listJobs, onJobs } from "../../../bridge/jobs-feed";
import type { BridgeTransport } from "../../../bridge/operations";
import { JOBS_AT_ONCE, type Job, type JobsPush } from "../../../common/jobs";
import { jobsForProject } from "./job-changes";
import { createJobsPublisher } from "./jobs-publisher";

/**
 * Each call makes a new object. The publisher compares jobs by identity, so a second job("2")
 * counts as changed even where its fields are equal.
 */
const job = (jobId: string, more: Partial<Job> = {}) =>
  ({ jobId, title: jobId, projectId: "one", ...more }) as Job;

test("every window has the whole list, though only news are sent", async () => {
  const publisher = createJobsPublisher();
  let current: Job[] = [];
  const pages = [createPage(() => current)];
  const sizes: number[] = [];
  async function change(jobs: Job[], projectId = "one") {
    current = jobsForProject(jobs, projectId);
    const push = publisher.news(jobs, projectId);
    if (push) for (const page of pages) page.push(push);
    sizes.push(push === undefined ? 0 : Array.isArray(push) ? push.length : push.changed.length);
    // Requests are answered through promises, so a page that lacks a job has it only after a turn
    // of the event loop.
    await new Promise((later) => setTimeout(later, 0));
    for (const page of pages) expect(page.shown()).toEqual(current);
  }

  const [one, two, other] = [job("1"), job("2"), job("3", { projectId: "other" })];
  const child = job("4", { kind: "subagent", parentJobId: "1" });
  const parent = { ...one, childJobIds: ["4"] };
  await change([one, two]);
  await change([one, two]);
  await change([one, job("2", { title: "changed" })]);
  // This one opens later.
  pages.push(createPage(() => current));
  // The message orders jobs 1 and 2 but carries just job 2, so the late page can have job 1 only
  // from an answer to its own request.
  await change([one, two, other]);
  await change([one, two, { ...other, title: "changed elsewhere" }]);
  await change([parent, two, other, child]);
  await change([parent, two, other, child], "other");
  await change([parent, two, other, { ...child, title: "changed" }], "one");
  // The sixth change sends the parent and the child but not job 3, which is a new object of
  // another project. The last two switch the project, which sends the whole list: one job, then
  // three.
  expect(sizes).toEqual([2, 0, 1, 1, 0, 2, 1, 3]);
});

test("a long list comes in parts, and what changes meanwhile is in it", async () => {
  const publisher = createJobsPublisher();
  const old = Array.from({ length: 3 * JOBS_AT_ONCE }, (_, at) => job(`${at}`));
  const changed = (jobs: Job[], id: string) =>
    jobs.map((each) => (each.jobId === id ? { ...each, title: "changed" } : each));
  let jobs = old;
  const messages: number[] = [];
  const page = createPage((asked) => {
    if (!asked) return publisher.list(jobs, "one");
    messages.push(asked.length);
    // Taken before the list changes: this answer holds the old asked[0], while the push below
    // overtakes it with the new one, which must win.
    const answer = jobs.filter(({ jobId }) => asked.includes(jobId));
    if (messages.length > 1) return answer;
    // One changes that is on its way, one that is still to come, and one is gone.
    jobs = changed(changed(jobs, asked[0] ?? ""), "0").filter(({ jobId }) => jobId !== "1");
    page.push(publisher.news(jobs, "one") ?? []);
    return answer;
  });
  const listed = await page.list();
  expect(listed).toEqual(jobsForProject(jobs, "one"));
  expect(listed.filter(({ title }) => title === "changed")).toHaveLength(2);
  expect(Math.max(...messages)).toBe(JOBS_AT_ONCE);

  // The switch away sends an empty list. The switch back sends the first JOBS_AT_ONCE jobs and the
  // order of all, so the rest is not in that message, hence the poll.
  page.push(publisher.news(jobs, "other") ?? []);
  page.push(publisher.news(jobs, "one") ?? []);
  await expect.poll(page.shown).toEqual(listed);
});

function createPage(answer: (jobIds?: string[]) => JobsPush) {
  let listener: (push: unknown) => void = () => undefined;
  let shown: Job[] = [];
  const transport = {
    request: async (channel: string, payload: { jobIds: string[] }) =>
      answer(channel === JOBS_LIST_CHANNEL ? undefined : payload.jobIds),
    listen(_channel: string, heard: typeof listener) {
      listener = heard;
    },
  } as unknown as BridgeTransport;
  onJobs(transport)((jobs) => {
    shown = jobs;
  });
  return {
    push: (push: JobsPush) => listener(push),
    shown: () => shown,
    list: listJobs(transport),
  };
}

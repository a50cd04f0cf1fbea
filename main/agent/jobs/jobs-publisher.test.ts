import { expect, test } from "vitest";
import { onJobs } from "../../../bridge/jobs-feed";
import type { BridgeTransport } from "../../../bridge/operations";
import type { Job, JobsPush } from "../../../common/jobs";
import { createJobsPublisher } from "./jobs-publisher";

const job = (jobId: string, title = jobId) => ({ jobId, title }) as Job;

test("every window has the whole list, though only news are sent", async () => {
  const publish = createJobsPublisher();
  let current: Job[] = [];
  const pages = [createPage(() => current)];
  const sizes: number[] = [];
  async function change(jobs: Job[]) {
    current = jobs;
    const push = publish(jobs);
    if (push) for (const page of pages) page.push(push);
    sizes.push(push === undefined ? 0 : Array.isArray(push) ? push.length : push.changed.length);
    await new Promise((later) => setTimeout(later, 0));
    for (const page of pages) expect(page.shown()).toEqual(jobs);
  }

  const [one, two, three] = [job("1"), job("2"), job("3")];
  await change([two, one]);
  await change([two, one]);
  await change([job("2", "changed"), one]);
  // This one opens later.
  pages.push(createPage(() => current));
  await change([three, two, one]);
  await change([three, job("2", "changed again"), one]);
  await change([two, one]);
  await change([]);
  expect(sizes).toEqual([2, 0, 1, 2, 1, 1, 0]);
});

function createPage(list: () => Job[]) {
  let listener: (push: unknown) => void = () => undefined;
  let shown: Job[] = [];
  const transport = {
    request: async () => list(),
    listen(_channel: string, heard: typeof listener) {
      listener = heard;
    },
  } as unknown as BridgeTransport;
  onJobs(transport)((jobs) => {
    shown = jobs;
  });
  return { push: (push: JobsPush) => listener(push), shown: () => shown };
}

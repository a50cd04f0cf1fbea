/*
 * Shows a list of jobs in the jobs panel and pushes newer lists over it while a user clicks,
 * selects text and copies. `openJobs` answers the first list and the history, and its `push` sends
 * a whole new list in place of the old. The clipboard answer records the text and then fails, so
 * one click shows both what was copied and how a failure is told.
 */
import { expect, onTestFinished, test } from "vitest";
import type { Job } from "../common/jobs";
import { openStage } from "./stage";

const MOUNT = `
  import { mountJobs } from "./jobs/jobs-panel";
  document.getElementById("startup-screen").remove();
  mountJobs({ filePaths: { openReported: (path) => { document.title = path; } } });
`;

/**
 * Whole seconds, the unit of the job times: 100 to 175 is a job of 75 seconds.
 */
const now = () => Math.floor(Date.now() / 1000);
const job = (jobId: string, more: Partial<Job> = {}): Job => ({
  jobId,
  projectId: "p",
  conversationId: "c",
  providerId: "claude",
  model: "",
  title: `Job ${jobId}`,
  state: "succeeded",
  createdAt: 1,
  startedAt: 100,
  completedAt: 175,
  failure: "",
  changedFiles: [],
  ...more,
});
/**
 * It starts at the present second, so its shown time has to grow from zero while the test runs.
 */
const running = (...labels: string[]) =>
  job("a", {
    state: "running",
    startedAt: now(),
    completedAt: 0,
    changedFiles: ["a.ts", "b.ts"],
    events: labels.map((label) => ({ at: 1, kind: "phase", label })),
  });

async function openJobs(jobs: Job[]) {
  const copied: unknown[] = [];
  const stage = await openStage({
    script: MOUNT,
    answers: {
      "vantor:jobs:list": () => jobs,
      "vantor:jobs:history": () => [{ at: 1, kind: "phase", label: "What led there" }],
      "vantor:clipboard:write-text": (text) => {
        // Kept before the throw, or the test could not see what the panel tried to copy.
        copied.push(text);
        throw new Error("Busy");
      },
    },
  });
  onTestFinished(stage.close);
  await stage.page.click("#agent-view-jobs");
  return { ...stage, copied, push: (next: Job[]) => stage.push("vantor:jobs:event", next) };
}

test("what the user clicks and selects stays while an agent reports", async () => {
  const { page, push, copied } = await openJobs([running("One"), job("b")]);
  // The new list arrives between press and release. A browser sends the click to an element that
  // held both, so a button replaced in between would miss it.
  const clickDuring = async (target: string, next: Job[]) => {
    await page.hover(target);
    await page.mouse.down();
    await push(next);
    await page.mouse.up();
  };
  await clickDuring("text=Job a", [running("One", "Two"), job("b")]);
  await page.waitForSelector("text=Two");
  await page.evaluate(() => {
    const line = [...document.querySelectorAll(".job-card p")].find((each) =>
      each.textContent?.includes("Provider:"),
    );
    // The selection has to outlive the next push, which redraws the log around it.
    getSelection()?.selectAllChildren(line as Node);
  });
  await clickDuring("text=Copy job log", [running("One", "Two", "Three"), job("b")]);
  // "Three" came in while the button was held down, so the copy has to be made from the newest
  // list.
  await expect.poll(() => JSON.stringify(copied)).toContain("Three");
  await expect.poll(() => page.evaluate(() => getSelection()?.toString())).toContain("Claude");
  await page.click("text=a.ts");
  await expect.poll(() => page.title()).toBe("a.ts");
  // A running job's time goes on by itself.
  await page.waitForSelector(".job-meta >> text=/· [1-9]s/");
  await expect.poll(() => page.textContent(".job-copy")).toContain("Copy failed");

  // Of ended jobs only those tell all that somebody looks at.
  await push([job("a"), job("b")]);
  // These jobs carry no events, so this text can come from the history answer alone.
  await page.waitForSelector("text=What led there");
  await push([job("c"), job("b")]);
  // The opened job has left the list, and neither of the others may open in its place.
  await expect.poll(() => page.locator(".job-head[aria-expanded=true]").count()).toBe(0);
  await push([]);
  await page.waitForSelector("text=No jobs for this project yet.");
});

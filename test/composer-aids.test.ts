/*
 * Drives three parts of the chat page, the plan bar, the mode hint and the activity strip, each on
 * a stage of its own. A test hands over a script and markup, waits until the script has set
 * data-ready on the body, and then calls the object that the script left on globalThis. What a
 * part reports through its callbacks is written into an output element or the document title,
 * where the test can read it. The tests share no page, and each closes its stage at its end.
 */
import { expect, test } from "vitest";
import type { AgentActivity } from "../common/agent-activity";
import type { PlanCta } from "../common/plans";
import { openStage } from "./stage";

/**
 * The status goes into both the folder and the field: in_queue gives
 * plans/in_queue/rollout.plan.md.
 */
const plan = (status: string): PlanCta =>
  ({ rootId: "r", relativePath: `plans/${status}/rollout.plan.md`, status }) as PlanCta;

test("the plan bar offers what the plan's status allows, one action at a time", async () => {
  // Does nothing until the page has asked for a plan action; only then does it hold that request's
  // resolve.
  let release: (status: object) => void = () => undefined;
  const stage = await openStage({
    script: `
      import { mountPlanBar } from "./chat/plan-bar";
      const log = (text) => document.querySelector("output").append(text + "\\n");
      globalThis.bar = mountPlanBar({
        projectName: () => "web",
        showPlanDocument: (name, markdown) => log(name + ": " + markdown),
        applyStatus: (status) => log("status " + status.state),
        execute: async () => log("execute"),
        showHint: log,
      });
      document.body.dataset.ready = "";`,
    markup: `<div id="agent-plan"></div><output style="white-space: pre"></output>`,
    answers: {
      "vantor:agent:plan-read": () => ({ name: "rollout.plan.md", markdown: "# Rollout" }),
      "vantor:agent:plan-action": () =>
        new Promise((resolve) => {
          // The answer is held back here, so the action stays under way while the test looks at
          // the other buttons.
          release = resolve;
        }),
      "vantor:agent:dismiss-plan-cta": () => ({ state: "idle" }),
    },
  });
  const { page } = stage;
  await page.waitForSelector("[data-ready]");
  // The function runs in the page and can't see the test's variables, so both values travel as
  // arguments.
  const show = (cta: PlanCta | null, isRunning = false) =>
    page.evaluate(
      ([value, running]) =>
        (globalThis as unknown as { bar: { show(...a: unknown[]): void } }).bar.show(
          value,
          running,
        ),
      [cta, isRunning],
    );
  const button = (name: string) => page.getByRole("button", { name });
  // A running agent hides the bar even though there is a plan; the same plan appears once nothing
  // runs.
  await show(plan("in_queue"), true);
  await expect.poll(() => page.locator("#agent-plan").isHidden()).toBe(true);
  await show(plan("in_queue"));
  await page.getByText("Queued plan: rollout.plan.md · web").waitFor();
  // The plan is already queued, so this button would change nothing.
  await expect.poll(() => button("Queue").isDisabled()).toBe(true);
  await button("Stash").click();
  // The request behind Stash is still unanswered, which locks Execute. Review only reads the plan
  // and works meanwhile.
  await expect.poll(() => button("Execute").isDisabled()).toBe(true);
  await button("Review").click();
  await page.getByText("rollout.plan.md: # Rollout").waitFor();
  // Ends the Stash request. Its answer reaches applyStatus, which logs "status idle", and Execute
  // can be clicked again.
  release({ state: "idle" });
  await page.getByText("status idle").waitFor();
  await button("Execute").click();
  await page.getByText("execute", { exact: false }).last().waitFor();
  await stage.close();
});

test("the hint follows the draft, and what went wrong with a plan stays", async () => {
  const stage = await openStage({
    script: `
      import { createModeHint } from "./chat/mode-hint";
      globalThis.hint = createModeHint((mode) => { document.title = mode; });
      document.body.dataset.ready = "";`,
    markup: '<p id="agent-mode-hint" hidden></p>',
  });
  const { page } = stage;
  await page.waitForSelector("[data-ready]");
  // Calls the named method and returns the paragraph's text in the same step, so the result is
  // what the call left behind at once.
  const call = (operation: "follow" | "setText", ...values: string[]) =>
    page.evaluate(
      ([name, ...rest]) => {
        const { hint } = globalThis as unknown as {
          hint: Record<string, (...given: (string | undefined)[]) => void>;
        };
        hint[name ?? ""]?.(...rest);
        return document.querySelector("p")?.textContent;
      },
      [operation, ...values],
    );
  expect(await call("follow", "ask", "Give me a plan")).toContain("This asks for a plan.");
  expect(await call("follow", "ask", "Fix the login")).toContain("request to change the project");
  await page.getByRole("button", { name: "Switch to Execute" }).click();
  await expect.poll(() => page.title()).toBe("execute");
  // A draft that asks for neither a plan nor a change empties the hint.
  expect(await call("follow", "ask", "Hello there")).toBe("");
  // A text set this way outlasts follow, even for the draft that brought up the plan hint at the
  // start.
  await call("setText", "The saved plan is no longer available.");
  expect(await call("follow", "ask", "Give me a plan")).toBe(
    "The saved plan is no longer available.",
  );
  await stage.close();
});

/**
 * Each becomes an empty div with "agent-" before its name. innerText reads them in this order, so
 * the order here also decides the order of the expected lines.
 */
const ACTIVITY_PARTS = [
  "status",
  "elapsed",
  "changed-count",
  "activity-work",
  "changed-caption",
  "changed-files",
];

test("the activity strip tells what runs, how long, and which files changed", async () => {
  const stage = await openStage({
    script: `
      import { createActivityView } from "./chat/activity-view";
      const files = { openReported: (path) => { document.title = path; }, menuForReported() {} };
      globalThis.view = createActivityView(files);
      document.body.dataset.ready = "";`,
    markup: `<section id="agent-activity">${ACTIVITY_PARTS.map((id) => `<div id="agent-${id}"></div>`).join("")}</section>`,
  });
  const { page } = stage;
  await page.waitForSelector("[data-ready]");
  // Fills in what a test leaves out, and returns the strip's visible lines without the empty ones.
  async function show(activity: Partial<AgentActivity>, statusText = "") {
    await page.evaluate(
      ([given, text]) => {
        const base = { visible: true, busy: false, phase: "", providerPhase: "", elapsedMs: 0 };
        // 65 seconds back by the page's own clock, which a busy activity shows as 1m 05s.
        const lists = { startedAt: Date.now() - 65_000, work: [], changedFiles: [] };
        const { view } = globalThis as unknown as { view: { show(shown: unknown): void } };
        view.show({ activity: { ...base, ...lists, ...(given as object) }, statusText: text });
      },
      [activity, statusText] as const,
    );
    return (await page.locator("section").innerText()).split("\n").filter(Boolean);
  }
  const work = [{ id: "1", text: "Running command" }];
  expect(
    await show({
      busy: true,
      phase: "Working",
      providerPhase: "Retrying",
      work,
      changedFiles: ["a.ts"],
    }),
  ).toEqual([
    "Working",
    "1m 05s",
    "1 file changed",
    "Retrying",
    "Running command",
    "Changed files (provider reported): 1",
    "a.ts",
  ]);
  // Nothing calls show again: while the activity is busy, the time counts on by itself.
  await page.getByText("1m 06s").waitFor();
  await page.getByRole("button", { name: "a.ts" }).click();
  await expect.poll(() => page.title()).toBe("a.ts");
  // Without busy, the time comes from elapsedMs and not from startedAt: 3,900,000 ms are 65
  // minutes, so 1h 05m.
  expect(await show({ phase: "Failed", elapsedMs: 3_900_000 })).toEqual(["Failed", "1h 05m"]);
  // A status text alone keeps the strip in view; with neither an activity nor a text, the whole
  // section hides.
  expect(await show({ visible: false }, "Ready")).toEqual(["Ready"]);
  await show({ visible: false });
  await expect.poll(() => page.locator("section").isHidden()).toBe(true);
  await stage.close();
});

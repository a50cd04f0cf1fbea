/*
 * Checks how a turn's signals fold into its activity, how its time is counted and which short text
 * stands for a single signal. The tables build signals with small helpers, and the folding cases
 * run them in order through `applyAgentSignal`, starting from a turn begun at 0. Time is passed in
 * as a number, so no result but the processor time measured for the large list depends on a clock.
 */
import { expect, test } from "vitest";
import { processorTime } from "../test/processor-time";
import {
  type ActivitySignal,
  activityBegin,
  activityElapsedMs,
  activitySignalSummary,
  applyAgentSignal,
  emptyActivity,
} from "./agent-activity";

const codex = (method: string, params: unknown = {}): ActivitySignal => ({
  op: "codex",
  method,
  params,
});
/**
 * The type doubles as the id, so a "completed" takes away the work that a "started" of the same
 * type added. `more` is spread last and can override both.
 */
const item = (method: "started" | "completed", type: string, more = {}) =>
  codex(`item/${method}`, { item: { id: type, type, ...more } });

/** A turn that began at 0 and got one signal a second. */
function after(...signals: ActivitySignal[]) {
  // The first signal is folded at 1000, not 0, so a turn that ends with its first signal has an
  // `elapsedMs` of 1000.
  return signals.reduce(
    (activity, signal, index) => applyAgentSignal(activity, signal, (index + 1) * 1000),
    activityBegin(0),
  );
}

const finish: ActivitySignal = { op: "finish", phase: "Completed" };
/**
 * Only "b.ts" may come through: a path that is no string and an entry that is no object are passed
 * over without an error.
 */
const changes = [{ path: "b.ts" }, { path: 7 }, null];

// Expected objects name only the fields that matter, but their arrays must match in full. In the
// plan case the second plan replaces the first, and ids are numbered after filtering: "Now" stands
// second in the plan yet gets `plan:0`, its line feed turned into a space.
test.each<[string, ActivitySignal[], object]>([
  [
    "a phase that says something",
    [{ op: "phase", phase: "Planning" }],
    { providerPhase: "Planning" },
  ],
  ["a phase that says nothing", [{ op: "phase", phase: "Processing" }], { providerPhase: "" }],
  ["being cancelled", [{ op: "phase", phase: "Cancelling" }], { phase: "Cancelling", busy: true }],
  [
    "changed files, each once",
    [
      { op: "acp_paths", paths: ["a.ts", "", "a.ts"] },
      item("completed", "fileChange", { status: "completed", changes }),
    ],
    { changedFiles: ["a.ts", "b.ts"] },
  ],
  [
    "work in progress",
    [
      item("started", "commandExecution"),
      item("started", "mcpToolCall", { tool: "" }),
      item("started", "unheardOf"),
      item("completed", "commandExecution"),
    ],
    { work: [{ id: "mcpToolCall", text: "Tool: working" }] },
  ],
  [
    "the plan's steps in progress",
    [
      codex("turn/plan/updated", { plan: [{ step: "Old", status: "inProgress" }] }),
      codex("turn/plan/updated", {
        plan: [{ step: "Done", status: "completed" }, { step: "Now\n", status: "inProgress" }, 7],
      }),
    ],
    { work: [{ id: "plan:0", text: "Now " }] },
  ],
  ["another try", [codex("error", { willRetry: true })], { busy: true, providerPhase: "Retrying" }],
  ["the last try", [codex("error")], { busy: false, phase: "Failed", elapsedMs: 1000 }],
  ["nothing after the end", [finish, { op: "generating" }], { busy: false, phase: "Completed" }],
  ["damaged reports as nothing", [codex("item/started", []), codex("item/started")], { work: [] }],
])("a turn's activity shows %s", (_, signals, expected) => {
  expect(after(...signals)).toMatchObject(expected);
});

test("keeps each changed file once, and a hundred thousand in no time", () => {
  const paths = Array.from({ length: 100_000 }, (_, index) => `src/${index}`);
  const spent = processorTime();
  // Of 100,003 entries, the empty one and two repeats of "src/7" fall away. Searching a list for
  // each path would take billions of comparisons.
  const { changedFiles } = after({ op: "acp_paths", paths: ["src/7", "", ...paths, "src/7"] });
  expect(spent()).toBeLessThan(2000);
  expect(changedFiles).toHaveLength(paths.length);
});

test("the time runs until the turn ends", () => {
  expect(activityElapsedMs(after(), 5000)).toBe(5000);
  // The finish at 1000 fixes the time, so asking at 5000 no longer counts on.
  expect(activityElapsedMs(after(finish), 5000)).toBe(1000);
  // With no turn begun, a finish changes nothing.
  expect(applyAgentSignal(emptyActivity(), finish, 1)).toEqual(emptyActivity());
});

test.each<[ActivitySignal, string | null]>([
  [{ op: "phase", phase: " " }, null],
  [{ op: "finish", phase: "" }, "Completed"],
  [{ op: "acp_paths", paths: ["a"] }, null],
  [codex("applyPatchApproval"), "Waiting for approval"],
  [codex("thread/started"), null],
  [codex("item/completed"), "Step completed"],
  [item("completed", "fileChange", { status: "completed" }), "File change completed"],
  [item("completed", "fileChange"), "File edit completed"],
  [item("started", "collabAgentToolCall", { tool: "spawn" }), "Sub-agent: spawn"],
])("%j in a few words: %s", (signal, summary) => {
  expect(activitySignalSummary(signal)).toBe(summary);
});

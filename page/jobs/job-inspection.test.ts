/*
 * Checks the wording of job inspections, copied logs, card lines and short counts against fixed
 * jobs. A small factory fills in a finished job, and each test overrides just the fields it is
 * about. The current time is passed in as a number, so results do not depend on the clock.
 */
import { expect, test } from "vitest";
import type { Job, MemoryContext } from "../../common/jobs";
import { formatJobInspectionCopy, jobInspection, jobMemoryReferences } from "./job-inspection";
import { compactCount, jobDepth, jobMetaLine } from "./job-texts";

/**
 * A finished job without memory, events or files. It ends 75 seconds after its start, which gives
 * the "1m 15s" expected below.
 */
const job = (more: Partial<Job> = {}): Job => ({
  jobId: "j",
  projectId: "p",
  conversationId: "c",
  providerId: "claude",
  model: "",
  title: "Tidy up",
  state: "succeeded",
  createdAt: 1,
  startedAt: 1_714_555_800,
  completedAt: 1_714_555_875,
  failure: "",
  changedFiles: [],
  ...more,
});
/**
 * The blank kind falls back to "Memory", and the stale mark brings the request to verify the
 * source.
 */
const item = { id: "m", title: "Door password", kind: "", sourceType: "note", stale: true };
const memoryContext: MemoryContext = {
  status: "supplied",
  estimatedTokens: 1234,
  tokenBudget: 2000,
  candidatesFound: 5,
  items: [item, item],
  rejected: { too_large: 1, stale: 2, none: 0 },
  failure: "",
};
/**
 * The time 0 does no harm, because these jobs have an end time that is used instead. A missing
 * section gives undefined and fails the comparison.
 */
const section = (inspected: Job, title: string) =>
  jobInspection(inspected, 0).sections.find((each) => each.title === title)?.lines;

test("a job of which nothing was recorded says so", () => {
  const bare = jobInspection(job(), 0);
  expect(bare.note).toBe("Detailed telemetry was not recorded for this job.");
  expect(section(job(), "Execution history")).toEqual([
    "Execution history was not recorded for this job.",
  ]);
  expect(section(job(), "Overview")).toEqual([
    "Status: succeeded",
    "Started: 2024-05-01T09:30:00Z",
    "Completed: 2024-05-01T09:31:15Z",
    "Duration: 1m 15s",
    "Provider: Claude",
    "Outcome: succeeded",
  ]);
});

// The same item is supplied twice. Both get a line, but the counts go by distinct id and say 1.
// The exclusion with a count of 0 is left out, and the others are sorted by reason.
test("memory objects count once and keep their warnings", () => {
  expect(section(job({ memoryContext }), "Memory")).toEqual([
    "Automatic lookup  supplied",
    "Context injected  1 objects / 1.2k est. tokens",
    "Queries  Not recorded",
    "Objects read  Not recorded",
    "Relationships  Not recorded",
    "Objects written  Not recorded",
    "Memory / note: Door password · primary agent · verify current source",
    "Memory / note: Door password · primary agent · verify current source",
    "Candidates  5",
    "Selected  1",
    "Budget  2.0k estimated tokens",
    "Excluded · stale  2",
    "Excluded · too large  1",
  ]);
  expect(jobMemoryReferences(job({ memoryContext }))).toEqual([
    { id: "m", label: "Memory: Door password" },
  ]);
});

test("the copied log leaves out lines and files that speak of secrets, and nothing else", () => {
  const changedFiles = ["src/a.ts", ".env.local", "src/a.ts"];
  // Both item lines contain "password" and become "[redacted]", while "Candidates  5" after them
  // stays. The number of changed files is still 3, because it counts the raw list; the list of
  // names drops the .env file and the repeated path.
  const text = formatJobInspectionCopy(job({ memoryContext, changedFiles }), 0);
  expect(text).toMatch(/^Job: Tidy up\nJob id: j\n\nOverview\n/);
  expect(text).toContain("[redacted]\n[redacted]\nCandidates  5");
  expect(text).not.toMatch(/password|\.env/);
  expect(text).toContain("Files changed  3");
  expect(text.endsWith("Changed files\nsrc/a.ts")).toBe(true);
});

test("cards tell provider, state and time, and sub-agents stand below their parents", () => {
  // The job is still open, so its time runs up to the given moment: 4503 seconds are 75 minutes
  // and 3 seconds. Minutes are not turned into hours, and the blanks around the model are trimmed.
  const running = job({ state: "waiting_for_input", completedAt: 0, model: " m1 " });
  expect(jobMetaLine(running, running.startedAt + 4503)).toBe(
    "Claude · m1 · waiting for input · 75m 03s",
  );
  // This state does not count as open and no end is recorded, so the duration is left out. The
  // empty model leaves no gap either.
  const killed = job({ state: "unknown", completedAt: 0 });
  expect(jobMetaLine(killed, killed.startedAt + 4503)).toBe("Claude · unknown");
  const child = job({ jobId: "k", parentJobId: "j" });
  // Names the child as its own parent's parent. The walk has to end with each id met once, hence
  // 2. With an empty list the named parent still counts, hence 1.
  const loop = job({ jobId: "j", parentJobId: "k" });
  expect([jobDepth([job()], job()), jobDepth([], child), jobDepth([child, loop], child)]).toEqual([
    0, 1, 2,
  ]);
});

// The unit is chosen before rounding, which is why 9999 reads "10.0k" and 999999 reads "1000k".
test.each([
  [999, "999"],
  [9999, "10.0k"],
  [15_500, "16k"],
  [999_999, "1000k"],
  [1_000_000, "1.0m"],
  [-1234, "-1.2k"],
])("%i reads %s", (value, text) => {
  expect(compactCount(value)).toBe(text);
});

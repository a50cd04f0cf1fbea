/*
 * Pins down which mode is suggested for a draft, and that long drafts do not make the patterns
 * slow. In the table, each row holds the chosen mode, the draft and the expected suggestion, where
 * undefined means that none is made. Many rows are near pairs that differ in a word or a mark and
 * so show where a pattern stops.
 */
import { expect, test } from "vitest";
import { processorTime } from "../../test/processor-time";
import { suggestedMode } from "./mode-suggestion";

test.each([
  ["ask", "Fix the login error in auth.py", "execute"],
  ["ask", "Please add tests for the parser", "execute"],
  ["ask", "Can you fix the login error?", undefined],
  ["ask", "Fix the typo. Then explain why.", "execute"],
  ["ask", "Create a migration plan for the database", "plan"],
  ["ask", "Give me a plan", "plan"],
  ["ask", "We need you to draft a detailed rollout plan", "plan"],
  ["ask", "Plan out the migration to the new API", "plan"],
  ["ask", "Write a plan for the refactor, then implement it", undefined],
  ["ask", "Do not change any code. List the phases and milestones for the rewrite.", "plan"],
  ["ask", "Please don't implement anything yet, but create a plan with phases", "plan"],
  ["ask", "What does this function do?", undefined],
  ["ask", "Add", undefined],
  ["plan", "Implement the plan", "execute"],
  ["plan", "Implement the approved plan now", "execute"],
  ["plan", "Execute the plan", "execute"],
  ["plan", "Execute the plans", undefined],
  ["plan", "Execute plans/draft/a.plan.md now", "execute"],
  ["plan", 'Execute @"plans/draft/a.plan.md" now', undefined],
  ["plan", 'Implement @"plans/draft/a.plan.md" now', "execute"],
  ["plan", "Fix the plan so it covers tests", undefined],
  ["plan", "Fix the login error", "execute"],
  ["plan", "Update plan.md with the new steps", "execute"],
  ["plan", "Explain the plan", "ask"],
  ["plan", "Explain the plan and then implement it", undefined],
  ["plan", "What does the plan say about testing?", "ask"],
  ["plan", "How does caching work?", "ask"],
  ["plan", "How does caching work? Then fix it.", undefined],
  ["plan", "Why is the build slow?", undefined],
  ["plan", "Why does it fail even though I added the flag?", "ask"],
  ["plan", "What is the difference between Ask and Plan?", "ask"],
  ["plan", "What does Plan mode do?", "ask"],
  ["execute", "Fix the login error", undefined],
] as const)("in %s, “%s” suggests %s", (mode, draft, suggestion) => {
  expect(suggestedMode(mode, draft)).toBe(suggestion);
});

// Execute is left out because it returns before any pattern is tried. The opening "Fix this:"
// makes the draft a change request, which is what leads to the search for file names in the long
// token.
test("a long draft costs no time", () => {
  const spent = processorTime();
  for (const part of ["please, ", "a ", "plan ", "do not ", "x.", 'the "'] as const) {
    for (const mode of ["ask", "plan"] as const) suggestedMode(mode, part.repeat(20_000));
  }
  // Pasted pictures and data have no blanks.
  for (const part of ["a", '{"a":"b",']) suggestedMode("plan", `Fix this: ${part.repeat(100_000)}`);
  expect(spent()).toBeLessThan(5000);
});

// "never change" passes as an instruction to change nothing, so the planning terms are counted.
// Only "plan" is found, since "break" needs an "into" after it, and two terms are required.
test.each(["break ", "before any "])("is not held up by a sentence that repeats “%s”", (part) => {
  const draft = `Look here, never change a plan: ${part.repeat(200_000)}`;
  expect(suggestedMode("ask", draft)).toBeUndefined();
});

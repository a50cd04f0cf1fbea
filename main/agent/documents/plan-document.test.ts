/*
 * Pins down how an agent's reply is recognised as a plan, rejected, or rewritten for storage. The
 * tables feed short replies to the classifiers, and the other tests compare stored text character
 * by character, so line breaks and the order of front matter keys matter here. Two tests use huge
 * inputs, for which a pattern that backtracks would be too slow to finish in time.
 */
import { expect, test } from "vitest";
import {
  applyPlanStatusYaml,
  buildApprovedPlanPrompt,
  looksLikePlanDocument,
  normalizePlanMarkdown,
  parseYamlField,
  planFilenameFromMarkdown,
  planMarkdownProblem,
} from "./plan-document";

/**
 * Both lines open with a verb the classifier knows, so a case that uses them and is still refused
 * fails because of the text around them.
 */
const STEPS = "1. Add the route\n2. Run the tests";

test.each([
  ["a heading and prose", "# Implementation plan\n\nWe keep the old route.", true],
  [
    "a document whose front matter has another key",
    `---\nname: x\n---\n\n# Plan\n\n${STEPS}`,
    true,
  ],
  ["a fenced document", `\`\`\`markdown\n# Steps\n\n${STEPS}\n\`\`\``, true],
  ["a lead that announces steps", `Here's the approach:\n\n${STEPS}`, true],
  ["a roadmap", `Roadmap:\n\n${STEPS}`, true],
  ["steps without a lead", STEPS, true],
  ["headings alone", "# Plan\n\n## Steps", false],
  ["an apology before steps", `Sorry, I can't change files here.\n\n${STEPS}`, false],
  ["a question word before steps", `How we will fix it\n\n${STEPS}`, false],
  ["steps that do nothing", "Here's what I saw:\n\n1. Blue paint\n2. Red paint", false],
  ["a question at the end", `The plan:\n\n${STEPS}\n\nShall I go on?`, false],
  ["an ordinary answer", "The function adds two numbers.", false],
])("tells a plan from other answers: %s", (_, markdown, isPlan) => {
  expect(looksLikePlanDocument(markdown)).toBe(isPlan);
});

// The last two rows each break one limit: 300 characters between tool name and refusal exceed the
// 200 allowed, and 300 repeats of six characters exceed the 1500 for a short reply.
test.each([
  ["front matter alone", "---\nstatus: draft\n---\n", "empty"],
  ["headings and rules", "# Plan\n\n---\n```\n```", "empty"],
  ["a refused plan tool", "ExitPlanMode was rejected, so I stop here.", "failed_submission"],
  ["the same far apart", `ExitPlanMode ${"x ".repeat(150)} rejected`, null],
  ["the same in a long reply", `ExitPlanMode was rejected. ${"More. ".repeat(300)}`, null],
])("finds what can't be a plan: %s", (_, markdown, problem) => {
  expect(planMarkdownProblem(markdown)).toBe(problem);
});

test("a plan between remarks is stored alone, with its project and status", () => {
  const reply = `Here it is.\n\`\`\`markdown\n---\nname: fix login\n---\n\n${STEPS}\n\`\`\`\nBye.`;
  const plan = normalizePlanMarkdown(reply, "app", "draft");
  // Each missing key goes in right below the opening line, status first and project second, so
  // project ends up on top.
  expect(plan).toBe(`---\nproject: app\nstatus: draft\nname: fix login\n---\n\n${STEPS}\n`);
  // The time of 0 goes unused, because the plan has a name to build the file name from.
  expect(planFilenameFromMarkdown(plan, 0)).toBe("app_fix_login.plan.md");
  expect(normalizePlanMarkdown(STEPS, "app", "done")).toBe(
    `---\nproject: app\nstatus: done\n---\n\n${STEPS}`,
  );
});

test("blank lines without end in a plan hold nothing up", () => {
  // The long run of line feeds sits inside the document, where trimming its ends can't remove it.
  const document = `---\nname: x\n---\n${"\n".repeat(400_000)}${STEPS}`;
  const plan = normalizePlanMarkdown(`\`\`\`md\n${document}\n\n\`\`\``, "", "draft");
  expect(plan.endsWith(`\n${STEPS}\n`)).toBe(true);
});

test("a status line keeps its line break", () => {
  // The quotes around the old value go away with it; only the carriage return has to survive.
  const before = '---\r\nstatus: "draft"\r\nname: x\r\n---\r\nText';
  const after = applyPlanStatusYaml(before, "in_queue");
  expect(after).toBe("---\r\nstatus: in_queue\r\nname: x\r\n---\r\nText");
  expect(parseYamlField(after, "status")).toBe("in_queue");
});

test("the prompt names the plan by its whole path", () => {
  expect(buildApprovedPlanPrompt("/data//.vantor/plans/x.md")).toContain(
    'at @"/data/.vantor/plans/x.md".',
  );
});

test.each([
  ["a blank after its opening line", "--- \nname: x\n---\nText"],
  ["longer rules", "-----\nname: x\n-----\nText"],
])("front matter with %s gets its status once", (_, plan) => {
  // The key must land after the whole opening line, not after its first three hyphens. The second
  // call then finds the line and replaces it in place.
  const once = applyPlanStatusYaml(plan, "draft");
  expect(once).toBe(plan.replace("name:", "status: draft\nname:"));
  expect(applyPlanStatusYaml(once, "draft")).toBe(once);
});

test("is not held up by a field full of quotes", () => {
  // The final "b" keeps the quotes from being a closing run, so a pattern that retried from each
  // quote would take quadratic time.
  const plan = `---\nstatus: draft\nproject: a${'"'.repeat(1_000_000)}b\n---\nText`;
  const stored = normalizePlanMarkdown(plan, "shop", "draft");
  expect(stored).toBe("---\nstatus: draft\nproject: shop\n---\nText");
});

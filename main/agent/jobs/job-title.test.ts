/*
 * Checks that a message carrying answers takes its title from the first question, while plain text
 * keeps its opening words.
 */
import { expect, test } from "vitest";
import { jobTitleFromPrompt } from "./job-title";

test("a job that answers questions is named by the first of them", () => {
  const answers = [{ question_id: "db", prompt: "Which database?", display: "SQLite" }];
  expect(jobTitleFromPrompt(JSON.stringify({ answers }, undefined, 2))).toBe("Which database?");
  expect(jobTitleFromPrompt("Fix the bug in a.txt")).toBe("Fix the bug in");
});

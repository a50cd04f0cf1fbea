/*
 * Pins down which leading lines between hyphens are taken off a document or a reply, and which
 * texts must come back unchanged.
 */
import { expect, test } from "vitest";
import { withoutFrontMatter, withoutPlanFacts } from "./front-matter";

// Only the line end after the closing hyphens goes with the facts, so the blank line before "#
// Plan" remains.
test.each([
  ["a plan's facts", "---\nproject: tea\nname: ready sound\n---\n\n# Plan", "\n# Plan"],
  ["a rule that nothing closes", "---\nNote: read this\n", "---\nNote: read this\n"],
  ["text between two rules", "---\nRead this first.\n---\n", "---\nRead this first.\n---\n"],
  ["facts further down", "Hello\n---\na: b\n---\n", "Hello\n---\na: b\n---\n"],
])("shows %s as a reader expects", (_case, markdown, expected) => {
  expect(withoutFrontMatter(markdown)).toBe(expected);
});

// Facts alone stay, because removing them would leave an empty reply.
test.each([
  ["a plan's facts", "---\nname: bell\n---\n# Plan", "# Plan"],
  ["a file that was asked for", "---\nlayout: post\n---\nHello", "---\nlayout: post\n---\nHello"],
  [
    "a skill",
    "---\nname: tea\ndescription: brew\n---\nBoil",
    "---\nname: tea\ndescription: brew\n---\nBoil",
  ],
  ["a note of some type", "---\ntype: recipe\n---\nBoil", "---\ntype: recipe\n---\nBoil"],
  ["facts alone", "---\nname: bell\n---\n", "---\nname: bell\n---\n"],
])("a reply shows %s as it is meant", (_case, reply, expected) => {
  expect(withoutPlanFacts(reply)).toBe(expected);
});

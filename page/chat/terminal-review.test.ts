/*
 * Checks how a terminal review is joined to a draft, and when it is turned down.
 */
import { expect, test } from "vitest";
import { chatFor, emptyPanel } from "./chat-state";
import { terminalReviewComposerValue } from "./terminal-review";

// The last draft makes 99,995 + 2 + 6 = 100,003 characters, which must be refused as too long.
test.each([
  ["", "review"],
  ["draft", "draft\n\nreview"],
  ["draft\n", "draft\nreview"],
  ["x".repeat(99_995), undefined],
])("puts a review below the draft %#", (draft, expected) => {
  const panel = emptyPanel();
  const current = chatFor(panel, "a");
  const review = { conversationId: "a", text: "review" };
  expect(terminalReviewComposerValue({ draft, current }, review)).toBe(expected);
  // A running turn, another conversation and no chat at all.
  const others = [
    { ...current, course: { ...current.course, stage: "running" as const } },
    { ...current, id: "b" },
    null,
  ];
  for (const other of others) {
    expect(terminalReviewComposerValue({ draft, current: other }, review)).toBeUndefined();
  }
});

/*
 * Checks how earlier messages are put before a new prompt, and which of them are dropped.
 */
import { expect, test } from "vitest";
import { withEarlierTurns } from "./earlier-turns";

const said = (text: string) => [
  { role: "user" as const, text: `${text}?` },
  { role: "assistant" as const, text: `${text}.` },
];

test("tells an agent what was said before", () => {
  expect(withEarlierTurns("And now?", said("Ready"))).toBe(
    "Conversation so far:\nUser: Ready?\nAssistant: Ready.\n\nUser: And now?\nAssistant:",
  );
  expect(withEarlierTurns("Hello", [])).toBe("Hello");
});

test("leaves out what is too old or too long", () => {
  // Twenty pairs make 40 messages; questions 14 to 19, the last twelve, are kept.
  const many = Array.from({ length: 20 }, (_, index) => said(`Question ${index}`)).flat();
  const prompt = withEarlierTurns("Go on", many);
  expect(prompt).not.toContain("Question 13");
  expect(prompt).toContain("Question 14?");
  // The cut falls between single messages: the long answer still fits, but its equally long
  // question does not, and "Old" goes with it.
  const long = [...said("Old"), ...said("x".repeat(150_000)), ...said("New")];
  expect(withEarlierTurns("Go on", long)).toMatch(/^Conversation so far:\nAssistant: x/);
});

/*
 * Checks which later message counts as the answer to a form of questions in a chat. Each test
 * plays a conversation through beginTurn and appendOutput on a new panel state, then asks about
 * the turns it kept.
 */
import { expect, test } from "vitest";
import { type ChatTurn, chatFor, emptyPanel } from "./chat-state";
import { answersQuestions, appendOutput, beginTurn, followingAnswer } from "./chat-turns";

const form = (id: string, prompt = "Which?") =>
  `\`\`\`vantor-questions\n${JSON.stringify({ questions: [{ id, prompt }] })}\n\`\`\``;
const answer = (id: string, prompt = "Which?") =>
  JSON.stringify({ answers: [{ question_id: id, prompt, display: "Tea" }] });

test.each<[string, [message: string, reply: string][], string | undefined]>([
  ["right behind it", [[answer("older"), "Fine"]], answer("older")],
  ["not kept, since it may hold a secret", [["[redacted]", "Fine"]], "[redacted]"],
  [
    "after another message",
    [
      ["Wait", "Yes?"],
      [answer("db"), "Fine"],
    ],
    answer("db"),
  ],
  [
    "to another form",
    [
      ["Wait", form("name")],
      [answer("name"), "Fine"],
    ],
    undefined,
  ],
  [
    "to another form with the same ids",
    [
      ["Wait", form("db", "What name?")],
      [answer("db", "What name?"), "Fine"],
    ],
    undefined,
  ],
  [
    "never",
    [
      ["Wait", "Yes?"],
      ["[redacted]", "Fine"],
    ],
    undefined,
  ],
])("a form is answered by the message %s", (_case, later, expected) => {
  const chat = chatFor(emptyPanel(), "a");
  const asking = beginTurn(chat, "Hi");
  // Output goes to the active turn, so the form must be added before the next beginTurn, or it
  // would belong to another turn.
  appendOutput(chat, form("db"));
  for (const [message, reply] of later) {
    beginTurn(chat, message);
    appendOutput(chat, reply);
  }
  expect(followingAnswer(chat, asking)).toBe(expected);
});

test("a form stays open when the message behind it answers an earlier one", () => {
  const chat = chatFor(emptyPanel(), "a");
  // The index pairs each message with its reply: "Hi" gets the form db, "Wait" the form name, and
  // the answer to db gets "Fine".
  const [first, second, late] = ["Hi", "Wait", answer("db")].map((message, index) => {
    const turn = beginTurn(chat, message);
    appendOutput(chat, [form("db"), form("name"), "Fine"][index] ?? "");
    return turn;
  }) as [ChatTurn, ChatTurn, ChatTurn];
  expect(followingAnswer(chat, first)).toBe(answer("db"));
  expect(followingAnswer(chat, second)).toBeUndefined();
  // The late turn stands right behind the form name but fits the earlier db, so it is not shown as
  // that form's answer.
  expect(answersQuestions(chat, late)).toBe(false);
});

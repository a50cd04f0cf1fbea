/*
 * Checks how questions are found in an agent's reply, and how the user's answers are written and
 * read back. Bare entries go through `ask`, which fences them first, so those cases also cover
 * finding the block. The answer test chains the functions: the parsed set goes into the payload,
 * the payload into the transcript, the transcript into the count.
 */
import { expect, test } from "vitest";
import {
  answerCount,
  buildAnswerPayload,
  formatAnswerTranscript,
  isAnswerPayload,
  parseAgentQuestions,
  pendingQuestionBlock,
} from "./question-format";

/**
 * A string goes in as it stands, so that a body can be broken JSON.
 */
const fence = (body: unknown, info = "vantor-questions") =>
  `\`\`\`${info}\n${typeof body === "string" ? body : JSON.stringify(body)}\n\`\`\``;
const ask = (...questions: unknown[]) => parseAgentQuestions(fence({ questions }));
const two = ["A", "B"];

test("the first usable block asks, and what stands around it stays", () => {
  const first = fence({ questions: [{ prompt: "Which?", choices: two }] });
  const text = `Before\n${fence("{not json}")}\n${first}\nAfter`;
  // Only the block that asks is cut out. The line breaks on both sides of it stay and make the
  // empty line before "After".
  expect(parseAgentQuestions(text)).toMatchObject({
    introText: `Before\n${fence("{not json}")}\n\nAfter`,
    questions: [{ id: "q1", type: "single_choice", required: true }],
    autoResolved: [],
  });
  // Without a fence, a text that ends in a brace is tried as a whole. No choices means free form.
  expect(parseAgentQuestions('{"questions":[{"question":"Why?"}]}')?.questions[0]).toMatchObject({
    prompt: "Why?",
    type: "free_form",
  });
  // Under another info string the single choice isn't taken as the answer, and the block stays in
  // the intro.
  const example = fence({ questions: [{ prompt: "Sure?", choices: ["Yes"] }] }, "json");
  expect(parseAgentQuestions(`As in\n${example}`)).toMatchObject({
    introText: `As in\n${example}`,
    questions: [{ prompt: "Sure?" }],
    autoResolved: [],
  });
  // The search goes on behind the outer closing fence, so the inner block is never tried by
  // itself.
  for (const outer of ["~~~", "````"]) {
    expect(parseAgentQuestions(`I ask like this:\n${outer}\n${first}\n${outer}`)).toBeUndefined();
  }
  expect(parseAgentQuestions("Just text with {braces}")).toBeUndefined();
});

test("ids are valid and stand once", () => {
  const ids = ["a b", "x", "x", "", "q5", undefined, "y".repeat(65)];
  // The entry without a prompt uses up no number: "a b" becomes q1, not q2.
  const set = ask({ id: "skipped" }, ...ids.map((id) => ({ id, prompt: "?", choices: two })));
  expect(set?.questions.map(({ id }) => id)).toEqual(["q1", "x", "x_2", "q4", "q5", "q6", "q7"]);
});

test.each([
  [{ type: "Multi-Choice", choices: two }, { type: "multiple_choice" }],
  [{ type: "yes/no", choices: two }, { type: "single_choice" }],
  [{ type: "confirm" }, { type: "confirmation", choices: [{ label: "Proceed" }, {}] }],
  [
    { type: "text", choices: ["A"] },
    { type: "free_form", choices: [{ label: "A" }] },
  ],
  [
    { choices: ["Other.", { id: "one", label: " One \n thing " }, { value: "ONE" }, 7, "B"] },
    { choices: [{ label: "One thing", value: "one" }, { label: "B" }] },
  ],
  [{ choices: two, optional: true, required: true }, { required: false }],
  [{ choices: two, required: "false" }, { required: true }],
])("reads %j", (entry, expected) => {
  // The prompt is needed, as an entry without one is dropped.
  expect(ask({ prompt: "?", ...entry })?.questions[0]).toMatchObject(expected);
});

test("too much is cut, and one possible answer needs no user", () => {
  const many = Array.from({ length: 25 }, (_, index) => `c${index}`);
  const set = ask(
    { prompt: "p".repeat(3000), choices: many },
    { prompt: "Sure?", choices: ["Yes"] },
    ...many.map((prompt) => ({ prompt, choices: two })),
  );
  // Of 27 entries the first 20 are kept; "Sure?" is one of them and resolves itself, which leaves
  // 19.
  expect(set?.questions).toHaveLength(19);
  expect(set?.questions[0]?.prompt).toHaveLength(2000);
  expect(set?.questions[0]?.choices).toHaveLength(20);
  expect(set?.autoResolved.map(({ prompt }) => prompt)).toEqual(["Sure?"]);
});

test("a block counts as pending until its fence is closed", () => {
  const open = 'Let me ask.\n```vantor-questions\n{"questions": [';
  expect(pendingQuestionBlock(open)).toEqual({ introText: "Let me ask." });
  // The closing fence alone decides, even though the JSON is still cut off.
  expect(pendingQuestionBlock(`${open}\n\`\`\``)).toBeUndefined();
  expect(pendingQuestionBlock("```json\n{")).toBeUndefined();
});

test("answers are written for the agent and read back for the user", () => {
  const set = ask(
    { id: "auto", prompt: "Only one", choices: ["Yes"] },
    { id: "one", prompt: "One", choices: two },
    { id: "many", prompt: "Many", type: "multiple", choices: two },
    { id: "left", prompt: "Left out", choices: two },
  );
  if (!set) throw new Error("no set");
  // Typed text replaces the choice of a single-choice question but joins those of a multiple one.
  // "left" has no entry and drops out.
  const payload = buildAnswerPayload(
    set,
    new Map([
      ["one", { choices: ["A"], freeform: " mine " }],
      ["many", { choices: ["B", "A", "B"], freeform: "and more" }],
    ]),
  );
  expect(JSON.parse(payload).answers).toEqual([
    {
      question_id: "auto",
      prompt: "Only one",
      choice_id: "Yes",
      choice_ids: null,
      text: null,
      display: "Yes",
    },
    {
      question_id: "one",
      prompt: "One",
      choice_id: null,
      choice_ids: null,
      text: "mine",
      display: "mine",
    },
    {
      question_id: "many",
      prompt: "Many",
      choice_id: null,
      choice_ids: ["B", "A"],
      text: "and more",
      display: "B, A\nand more",
    },
  ]);
  const transcript = formatAnswerTranscript(payload) ?? "";
  expect(transcript).toBe("Only one\nYes\n\nOne\nmine\n\nMany\nB, A\nand more");
  // Answers are counted by the empty lines between them, so the single break within the last adds
  // none.
  expect(answerCount(transcript)).toBe(3);
});

test.each([
  [
    `Answers to agent questions:\n${fence({ answers: [{ prompt: "P", answer: two, other: "C" }] }, "json")}`,
    "P\nA, B\nC",
  ],
  ['{"answers": []}', undefined],
  ['{"answers": [{}]}', undefined],
  ["Please fix {this}", undefined],
])("reads older answers, and takes nothing else for one: %s", (message, transcript) => {
  expect(formatAnswerTranscript(message)).toBe(transcript);
  expect(isAnswerPayload(message)).toBe(transcript !== undefined);
});

test("is not held up by code blocks that never end", () => {
  // The indented fences open a block but can't close one. Searching to the end again for each of
  // them would take quadratic time.
  expect(parseAgentQuestions(" ```\n".repeat(600_000))).toBeUndefined();
  expect(parseAgentQuestions("\r```".repeat(600_000))).toBeUndefined();
});

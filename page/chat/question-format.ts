import { isPlainObject } from "../../common/checks";
import { parsedObject } from "../../common/json";

/*
 * An agent asks the user with a JSON object in a fenced block of its reply:
 *
 *     ```vantor-questions
 *     {"questions": [{"id": "db", "prompt": "Which database?", "type": "single_choice",
 *       "choices": [{"label": "SQLite", "value": "sqlite"}, "Postgres"]}]}
 *     ```
 *
 * The answers go back as the text of the next message. Agents don't always keep to the form, so
 * reading is tolerant: another fence, other spellings, too long texts. But any other block may be an
 * example or a file that the user has asked for: its code stays, and nothing in it answers itself.
 */
const QUESTION_LIMIT = 20;
const CHOICE_LIMIT = 20;
export const TEXT_LIMIT = 2000;

const TYPES = {
  multi_choice: "multiple_choice",
  multiple: "multiple_choice",
  multiple_choice: "multiple_choice",
  confirm: "confirmation",
  confirmation: "confirmation",
  freeform: "free_form",
  free_form: "free_form",
  text: "free_form",
} as const;

export interface QuestionChoice {
  label: string;
  value: string;
  description: string;
}

export interface AgentQuestion {
  id: string;
  type: "single_choice" | "multiple_choice" | "confirmation" | "free_form";
  prompt: string;
  required: boolean;
  choices: QuestionChoice[];
}

export interface QuestionSet {
  /** What the agent wrote around the block; with the block, when it may be more than a question. */
  introText: string;
  /** Questions that need the user. */
  questions: AgentQuestion[];
  /** Questions that have exactly one answer. */
  autoResolved: AgentQuestion[];
}

/** What the user gave for one question. */
export interface QuestionAnswer {
  choices: string[];
  freeform: string;
}

/** The first block of a reply that asks something. */
export function parseAgentQuestions(text: string): QuestionSet | undefined {
  for (const { body, rest, isOwn } of candidatePayloads(text)) {
    const questions = readQuestions(body);
    if (questions.length === 0) continue;
    if (!isOwn) return { introText: rest.trim(), questions, autoResolved: [] };
    return {
      introText: rest.trim(),
      questions: questions.filter((question) => !isAutoResolved(question)),
      autoResolved: questions.filter(isAutoResolved),
    };
  }
  return undefined;
}

function isAutoResolved({ type, choices }: AgentQuestion) {
  return type !== "free_form" && choices.length === 1;
}

function candidatePayloads(text: string) {
  const blocks = fencedBlocks(text);
  const whole = text.trim();
  if (whole.endsWith("}")) blocks.push({ body: whole, rest: "", isOwn: false });
  return blocks.filter(({ body }) => body.trimStart().startsWith("{"));
}

function fencedBlocks(text: string) {
  const blocks: { body: string; rest: string; isOwn: boolean }[] = [];
  const opening = /^ {0,3}(`{3,}|~{3,})(.*)\r?\n/gm;
  for (let from = opening.exec(text); from; from = opening.exec(text)) {
    const [, fence = "", info = ""] = from;
    const start = opening.lastIndex;
    // A block that shows how questions are asked has another fence around theirs.
    const end = text.indexOf(`\n${fence}`, start);
    // Looking again for each opening behind this one could take seconds.
    if (end < 0) break;
    opening.lastIndex = end + 1 + fence.length;
    if (fence.startsWith("~")) continue;
    const isOwn = info.trim() === "vantor-questions";
    const rest = isOwn ? text.slice(0, from.index) + text.slice(opening.lastIndex) : text;
    blocks.push({ body: text.slice(start, end), rest, isOwn });
  }
  return blocks;
}

function readQuestions(body: string): AgentQuestion[] {
  const entries = parsedObject(body)?.questions;
  const questions: AgentQuestion[] = [];
  for (const entry of Array.isArray(entries) ? entries.filter(isPlainObject) : []) {
    const prompt = cut(readText(entry, "prompt") || readText(entry, "question"));
    if (prompt === "" || questions.length === QUESTION_LIMIT) continue;
    const taken = new Set(questions.map(({ id }) => id));
    questions.push(readQuestion(entry, prompt, questions.length + 1, taken));
  }
  return questions;
}

function readQuestion(
  entry: Record<string, unknown>,
  prompt: string,
  ordinal: number,
  taken: ReadonlySet<string>,
): AgentQuestion {
  const given = readText(entry, "id");
  const name = /^[\w-]{1,64}$/.test(given) ? given : `q${ordinal}`;
  let id = name;
  for (let next = 2; taken.has(id); next += 1) id = `${name}_${next}`;

  const spelled = readText(entry, "type").replaceAll("-", "_").toLowerCase();
  const type = Object.hasOwn(TYPES, spelled)
    ? TYPES[spelled as keyof typeof TYPES]
    : "single_choice";
  const choices = readChoices(entry.choices);
  if (type === "confirmation" && choices.length === 0) {
    choices.push(
      { label: "Proceed", value: "proceed", description: "" },
      { label: "Not yet", value: "not_yet", description: "" },
    );
  }
  return {
    id,
    type: choices.length === 0 ? "free_form" : type,
    prompt,
    required: entry.optional !== true && entry.required !== false,
    choices,
  };
}

function readChoices(entries: unknown): QuestionChoice[] {
  const choices: QuestionChoice[] = [];
  for (const entry of Array.isArray(entries) ? entries : []) {
    const choice = readChoice(entry);
    const isKnown = choices.some(
      ({ value }) => value.toLowerCase() === choice?.value.toLowerCase(),
    );
    if (choice && !isKnown && !isOtherChoice(choice.label)) choices.push(choice);
  }
  return choices.slice(0, CHOICE_LIMIT);
}

function readChoice(entry: unknown): QuestionChoice | undefined {
  const choice = typeof entry === "string" ? { label: entry } : entry;
  if (!isPlainObject(choice)) return undefined;
  const oneLine = (text: string) => text.trim().replace(/\s+/g, " ");
  const value = oneLine(readText(choice, "value") || readText(choice, "id"));
  const label = oneLine(readText(choice, "label")) || value;
  if (label === "") return undefined;
  const description = readText(choice, "description") || readText(choice, "detail");
  return { label: cut(label), value: cut(value || label), description: cut(description) };
}

/** Every card has a field for an answer of the user's own. */
function isOtherChoice(label: string) {
  return /^(other|something else|none of (these|the above))$/i.test(label.replace(/\.+$/, ""));
}

/** What stands before a block that the agent is still writing. */
export function pendingQuestionBlock(text: string): { introText: string } | undefined {
  const opening = [...text.matchAll(/^ {0,3}```vantor-questions.*$/gm)].at(-1);
  if (!opening) return undefined;
  const written = text.slice(opening.index + opening[0].length);
  if (/^ {0,3}```[ \t]*$/m.test(written)) return undefined;
  return { introText: text.slice(0, opening.index).trim() };
}

/** The text of the message that answers a set. Questions without an answer are left out. */
export function buildAnswerPayload(
  { questions, autoResolved }: QuestionSet,
  answers: ReadonlyMap<string, QuestionAnswer>,
): string {
  const given = questions.map((question) => {
    const { choices, freeform } = answers.get(question.id) ?? { choices: [], freeform: "" };
    const text = freeform.trim();
    const chosen = [...new Set(choices.map((choice) => choice.trim()).filter(Boolean))];
    const isReplaced = question.type !== "multiple_choice" && text !== "";
    return answerItem(question, isReplaced ? [] : chosen, text);
  });
  const items = [
    ...autoResolved.map((question) => answerItem(question, [question.choices[0]?.value ?? ""], "")),
    ...given.filter(({ display }) => display !== ""),
  ];
  return JSON.stringify({ answers: items }, undefined, 2);
}

function answerItem({ id, prompt, type, choices }: AgentQuestion, chosen: string[], text: string) {
  const isMultiple = type === "multiple_choice";
  const labels = chosen.map(
    (value) => choices.find((choice) => choice.value === value)?.label ?? value,
  );
  const labelled = labels.join(", ");
  const both = isMultiple && labelled !== "" && text !== "";
  return {
    question_id: id,
    prompt,
    choice_id: !isMultiple && chosen.length === 1 ? chosen[0] : null,
    choice_ids: isMultiple && chosen.length > 0 ? chosen : null,
    text: text || null,
    display: both ? `${labelled}\n${text}` : text || labelled,
  };
}

const WRAPPED_PAYLOAD =
  /^(?:Answers to agent questions:)?\s*```(?:json|vantor-questions)?.*\n([\s\S]*)\n```\s*$/;

/** Questions and answers of a message that answers a set; nothing for any other message. */
export function formatAnswerTranscript(message: string): string | undefined {
  const transcript = answerItems(message)
    .map((item) => [
      readText(item, "prompt") || readText(item, "question_id"),
      readText(item, "display") || olderAnswer(item),
    ])
    .map((lines) => lines.filter(Boolean).join("\n"))
    .filter(Boolean)
    .join("\n\n");
  return transcript || undefined;
}

/** Messages of earlier versions hold `answer`, a text or a list, and `other`. */
function olderAnswer(item: Record<string, unknown>): string {
  const given = Array.isArray(item.answer) ? item.answer : [item.answer];
  const texts = given.filter((answer) => typeof answer === "string" && answer !== "");
  return [texts.join(", ").trim(), readText(item, "other")].filter(Boolean).join("\n");
}

export function isAnswerPayload(message: string): boolean {
  return formatAnswerTranscript(message) !== undefined;
}

/**
 * Some answer of the message names a question of the set, and none names any other. The id alone
 * doesn't tell: agents take the same ones for each form.
 */
export function answersSet(message: string, { questions, autoResolved }: QuestionSet): boolean {
  const known = new Map([...questions, ...autoResolved].map(({ id, prompt }) => [id, prompt]));
  const answers = answerItems(message);
  const isKnown = (item: Record<string, unknown>) =>
    known.get(readText(item, "question_id"))?.trim() === readText(item, "prompt");
  return answers.length > 0 && answers.every(isKnown);
}

function answerItems(message: string): Record<string, unknown>[] {
  const text = message.trim();
  const bare = text.slice(text.indexOf("{"), text.lastIndexOf("}") + 1);
  const answers = parsedObject(WRAPPED_PAYLOAD.exec(text)?.[1] ?? bare)?.answers;
  return Array.isArray(answers) ? answers.filter(isPlainObject) : [];
}

export function answerCount(transcript: string): number {
  return Math.max(
    1,
    transcript
      .replaceAll("\r", "")
      .split(/\n{2,}/)
      .filter(Boolean).length,
  );
}

function readText(holder: Record<string, unknown>, key: string): string {
  const value = holder[key];
  return typeof value === "string" ? value.trim() : "";
}

function cut(text: string) {
  return text.slice(0, TEXT_LIMIT);
}

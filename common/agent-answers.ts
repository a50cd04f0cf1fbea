import { isPlainObject } from "./checks";

/** The items of a message that the window writes for the answers to an agent's questions. */
function answersIn(text: string): Record<string, unknown>[] | undefined {
  if (!text.startsWith('{\n  "answers": [')) return undefined;
  try {
    const { answers } = JSON.parse(text) as { answers: unknown[] };
    const items = answers.filter(isPlainObject);
    const isComplete =
      items.length === answers.length && items.every((each) => "question_id" in each);
    return isComplete ? items : undefined;
  } catch {
    return undefined;
  }
}

export function isAnswerMessage(text: string): boolean {
  return answersIn(text) !== undefined;
}

/**
 * The user's own words of a message. In answers the questions and the choices come from the agent,
 * which must not be able to speak for the user.
 */
export function wordsOfUser(message: string): string {
  const answers = answersIn(message);
  if (!answers) return message;
  return answers.flatMap(({ text }) => (typeof text === "string" ? [text] : [])).join("\n");
}

/** What the first of the answered questions was; nothing for any other message. */
export function firstQuestion(message: string): string | undefined {
  const prompt = answersIn(message)?.[0]?.prompt;
  return typeof prompt === "string" ? prompt : undefined;
}

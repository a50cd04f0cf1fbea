import { isPlainObject } from "./checks";

/** Whether a message is what the window writes for the user's answers to an agent's questions. */
export function isAnswerMessage(text: string): boolean {
  if (!text.startsWith('{\n  "answers": [')) return false;
  try {
    const { answers } = JSON.parse(text) as { answers: unknown[] };
    return answers.every((answer) => isPlainObject(answer) && "question_id" in answer);
  } catch {
    return false;
  }
}

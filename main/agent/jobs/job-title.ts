import { firstQuestion } from "../../../common/agent-answers";
import { shortChatTitle } from "../../../common/chat-title";
import { durableJobText } from "../../../common/durable-text";
import { visibleUserText } from "../../../common/user-display";

const MAX_TITLE_LENGTH = 160;

/** The first words that the user typed, or of the question that the message answers. */
export function jobTitleFromPrompt(message: string): string {
  const text = firstQuestion(message) ?? jobTitlePromptText(message);
  return durableJobText(shortChatTitle(text), MAX_TITLE_LENGTH);
}

/** The user's words also from a message whose list of attachments was cut off or damaged. */
function jobTitlePromptText(message: string): string {
  const opening = message.indexOf("<vantor-display-json>");
  const visible = visibleUserText(message);
  if (opening < 0 || visible !== message) return visible;
  const [, text = ""] = /"text"\s*:\s*"((?:[^"\\]|\\.)*)/s.exec(message.slice(opening)) ?? [];
  const escapes: Record<string, string> = { n: "\n", r: "\r", t: "\t" };
  return text.replace(/\\(.)/gs, (_escape, letter) => escapes[letter] ?? letter).trim();
}

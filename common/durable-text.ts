/**
 * Chats and jobs are kept in plain files. A text that may hold a secret is not kept at all, since
 * nobody can tell where in it the secret ends.
 */
const SECRET_MARKERS = /password|secret|api[_ ]key|access_token|private key/i;
const SECRET_MARKERS_IN_CHATS = new RegExp(`${SECRET_MARKERS.source}|bearer `, "i");
const SENSITIVE_PATHS = /\.env|credential|secret|private_key/i;

/** Stands for a text that is not kept. */
export const REDACTED = "[redacted]";

export const MAX_TURN_LENGTH = 100_000;

export const mayHoldSecret = (text: string): boolean => SECRET_MARKERS_IN_CHATS.test(text);

/** A text of a conversation as it may be stored. Line feeds and tabs stay. */
export function durableConversationText(text: string): string {
  if (mayHoldSecret(text)) return REDACTED;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  return text.replace(/[\0-\x08\x0b-\x1f]/g, " ").slice(0, MAX_TURN_LENGTH);
}

/** A text of a job as it may be stored: one line. Tabs stay. */
export function durableJobText(text: string, maxLength = 240): string {
  if (SECRET_MARKERS.test(text)) return REDACTED;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  return text.replace(/[\0-\x08\x0a-\x1f]/g, " ").slice(0, maxLength);
}

/** Empty where a redacted text would say nothing. */
export function durableJobLabel(text: string, maxLength?: number): string {
  const durable = durableJobText(text, maxLength);
  return durable === REDACTED ? "" : durable;
}

/** Empty for files whose very name is better not written down. */
export function durableJobPath(path: string): string {
  return SENSITIVE_PATHS.test(path) ? "" : durableJobLabel(path, 512);
}

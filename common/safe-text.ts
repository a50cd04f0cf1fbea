import { mayHoldSecret, REDACTED } from "./durable-text";

/** A text of another program, made fit to be shown: one line, of limited length, without secrets. */
export function safeText(text: string, limit: number): string {
  if (mayHoldSecret(text)) return REDACTED;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  const line = text.replace(/[\0-\x08\n-\x1f]/g, " ");
  return line.trim().slice(0, limit);
}

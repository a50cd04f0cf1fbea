const SECRET_MARKERS = [
  "password",
  "secret",
  "api_key",
  "api key",
  "access_token",
  "private key",
  "bearer ",
];

export const REDACTED = "[redacted]";

/** A text of another program, made fit to be shown: one line, of limited length, without secrets. */
export function safeText(text: string, limit: number): string {
  const lowered = text.toLowerCase();
  if (SECRET_MARKERS.some((marker) => lowered.includes(marker))) return REDACTED;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
  return text
    .replace(/[\0-\x08\n-\x1f]/g, " ")
    .trim()
    .slice(0, limit);
}

/**
 * In this order: sequences with a final letter, titles, other texts for the terminal, the two
 * characters of anything else, and single control characters. What has no end goes on to the last
 * character.
 */
const CONTROL_SEQUENCES = [
  "(?:\\x1b\\[|\\x9b)[^@-~]*(?:[@-~]|$)",
  "\\x1b\\][^]*?(?:\\x07|\\x1b\\\\|$)",
  "\\x1b[PX^_][^]*?(?:\\x9c|\\x1b\\\\|$)",
  "\\x1b(?:[^\\x1b]|)",
  "[\\x00-\\x08\\x0b\\x0c\\x0e-\\x1f]",
];
const ANY_CONTROL = new RegExp(CONTROL_SEQUENCES.join("|"), "gu");

/** A terminal's output as text: without what only moves or colours it, and with plain line ends. */
export function formatTerminalTranscriptText(raw: string): string {
  return raw.replace(ANY_CONTROL, "").replace(/\r\n?/g, "\n");
}

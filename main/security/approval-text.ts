import { createHash } from "node:crypto";
import type { ApprovalRequest } from "./approval-broker";

/** They would show the characters around them in another order than the one that is run. */
const BIDI_CONTROLS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

/** One line for a card, cut after so many code points. */
export function approvalPreview(text: string, maxChars = 240): string {
  const line = text
    .replace(
      BIDI_CONTROLS,
      (character) => `\\u{${character.charCodeAt(0).toString(16).toUpperCase()}}`,
    )
    .replace(/[\0-\x20\x7f]+/g, " ")
    .replace(/^ | $/g, "");
  const characters = [...line];
  return characters.length > maxChars ? `${characters.slice(0, maxChars).join("")}...` : line;
}

/**
 * Preview and fingerprint of an action that has no arguments to show. Two texts may have the same
 * preview; the fingerprint keeps an answer to the one from counting for the other.
 */
export function approvalText(
  text: string,
  maxChars?: number,
): Pick<ApprovalRequest, "preview" | "arguments"> {
  const fingerprint = createHash("sha256").update(text).digest("hex");
  return {
    preview: approvalPreview(text, maxChars),
    arguments: { text: "{}", omitted: 0, fingerprint },
  };
}

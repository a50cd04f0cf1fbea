import { createHash } from "node:crypto";
import { showDirectionControls } from "../../common/text-direction";
import type { ApprovalRequest } from "./approval-broker";

/** One line for a card, cut after so many code points. */
export function approvalPreview(text: string, maxChars = 240): string {
  const line = showDirectionControls(text)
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

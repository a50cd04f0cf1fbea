import { createHash } from "node:crypto";
import { canonicalJson } from "../../base/canonical-json";
import { showDirectionControls } from "../../common/text-direction";
import type { ApprovalRequest } from "./approval-broker";

/**
 * All that is drawn as nothing but takes room: enough of it would push the rest out of sight. Signs
 * without any room don't end such a run.
 */
const BLANKS =
  /[\p{White_Space}\p{Cc}\u115f\u1160\u2800\u3164\ufeff\uffa0][\p{White_Space}\p{Cc}\u2800\p{Default_Ignorable_Code_Point}]*/gu;

/** One line for a card, cut after so many code points. */
export function approvalPreview(text: string, maxChars = 240): string {
  const line = showDirectionControls(text).replace(BLANKS, " ").replace(/^ | $/g, "");
  const characters = [...line];
  const shown = characters.slice(0, maxChars).join("");
  return characters.length > maxChars ? `${shown}...` : shown;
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

const MAX_SHOWN_ARGUMENTS = 20_000;

/**
 * The arguments of a call as its card shows them. The fingerprint stands for all of them, or for
 * what else tells the call from others.
 */
export function approvalArguments(
  value: Record<string, unknown>,
  identity = value,
): NonNullable<ApprovalRequest["arguments"]> {
  // What looks like nothing, or turns the direction of writing, must be seen.
  const text = JSON.stringify(value, null, 2).replace(
    /(?!\n)[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu,
    (sign) => {
      const code = sign.codePointAt(0) ?? 0;
      return `\\u{${code.toString(16).toUpperCase()}}`;
    },
  );
  const characters = [...text];
  return {
    text: characters.slice(0, MAX_SHOWN_ARGUMENTS).join(""),
    omitted: Math.max(0, characters.length - MAX_SHOWN_ARGUMENTS),
    fingerprint: createHash("sha256").update(canonicalJson(identity)).digest("hex"),
  };
}

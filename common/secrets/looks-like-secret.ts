import { credentialsIn } from "./secret-detectors";

/** Other programs cut keys short or mask them, so the beginning is enough. */
const KEY_MARKS: readonly RegExp[] = [
  /(?<![a-z0-9])sk-[\w…]/i,
  /(?<![A-Za-z0-9])(?:gh[pousr]_|github_pat_|glpat-|npm_|xox[abprs]-)[A-Za-z0-9]{8}/,
  // The header of a signed token: a JSON object, whose first characters are always encoded so.
  /(?<![\w-])eyJ[\w-]{8}/,
  /\bbearer\s+\S/i,
  /(?:access|refresh)_?token/i,
];

/** For short texts of other programs: this one may be neither shown nor kept. */
export function looksLikeSecret(text: string): boolean {
  return KEY_MARKS.some((mark) => mark.test(text)) || !credentialsIn(text).next().done;
}

/**
 * Drops each stretch from an opening to the nearest closing behind it, both of them included and both
 * given as global patterns. An opening without a closing stays.
 */
export function withoutSpans(text: string, opening: RegExp, closing: RegExp): string {
  return replaceSpans(text, opening, closing, () => "");
}

export function replaceSpans(
  text: string,
  opening: RegExp,
  closing: RegExp,
  replacement: (span: string) => string,
): string {
  let result = "";
  let at = 0;
  opening.lastIndex = 0;
  for (let from = opening.exec(text); from; from = opening.exec(text)) {
    closing.lastIndex = opening.lastIndex;
    // One search for all: looking again for each opening could take minutes.
    if (!closing.exec(text)) break;
    result += text.slice(at, from.index) + replacement(text.slice(from.index, closing.lastIndex));
    at = closing.lastIndex;
    opening.lastIndex = at;
  }
  return result + text.slice(at);
}

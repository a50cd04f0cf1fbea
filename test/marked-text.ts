export interface Find {
  start: number;
  /** Behind the last character. */
  end: number;
}

/**
 * Puts a finder to the test with text that has the expected finds marked in it:
 * `expect(markFinds(text, findPaths)).toBe(text)` for the text `"see [src/app.ts] for it"`.
 * The finder gets the text without its marks. Choose other marks where the text needs brackets.
 */
export function markFinds(
  marked: string,
  find: (text: string) => Iterable<Find>,
  [open, close]: readonly [string, string] = ["[", "]"],
): string {
  const text = marked.replaceAll(open, "").replaceAll(close, "");
  let result = "";
  let at = 0;
  for (const { start, end } of [...find(text)].sort((a, b) => a.start - b.start)) {
    result += `${text.slice(at, start)}${open}${text.slice(start, end)}${close}`;
    at = end;
  }
  return result + text.slice(at);
}

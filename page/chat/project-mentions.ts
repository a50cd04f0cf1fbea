const WORD = /[\p{L}\p{Nd}_-]/u;
/** How far before a name a "not" can matter. */
const LOOK_BACK = 100;

/** Whether a text names a project, from a place on. "not alpha" doesn't, "alpha-2" is another one. */
export function mentionsProject(text: string, name: string, from = 0): boolean {
  const wanted = name.trim().toLocaleLowerCase();
  if (wanted === "") return false;
  const first = Math.max(0, from - wanted.length);
  const start = Math.max(0, first - LOOK_BACK);
  const lowered = text.slice(start).toLocaleLowerCase();
  let at = lowered.indexOf(wanted, first - start);
  for (; at >= 0; at = lowered.indexOf(wanted, at + 1)) {
    const isWord =
      !WORD.test(characterBefore(lowered, at)) &&
      !WORD.test(characterAt(lowered, at + wanted.length));
    if (isWord && !isNegated(lowered, at)) return true;
  }
  return false;
}

function isNegated(text: string, index: number) {
  let end = index;
  while (end > 0 && /[\s`"]/.test(text.charAt(end - 1))) end -= 1;
  return (
    text.slice(Math.max(0, end - 3), end) === "not" && !WORD.test(characterBefore(text, end - 3))
  );
}

function characterAt(text: string, index: number) {
  return String.fromCodePoint(text.codePointAt(index) ?? 32);
}

function characterBefore(text: string, index: number) {
  return [...text.slice(Math.max(0, index - 2), Math.max(0, index))].at(-1) ?? " ";
}

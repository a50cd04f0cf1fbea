/*
 * Cuts a message into text and link segments, and turns these into strings and anchor elements for
 * display. One index marks how far the message has been handed out. Whatever is not taken as a
 * link falls into the next text segment, so it shows as typed.
 */
import { isSafeDiagramLink } from "../markdown/safe-links";
import { el } from "../shell/element";

type ChatTextSegment =
  { kind: "text"; text: string } | { kind: "link"; text: string; href: string };

const MAX_TEXT = 200_000;
const MAX_LINKS = 200;
const LINK = /\[([^\]\n]{1,200})\]\((https?:\/\/[^\s)]{1,2048})\)|https?:\/\/[^\s<>"'`]{1,2048}/gi;
const PAIRS: Record<string, string> = { ")": "(", "]": "[", "}": "{" };

/** Finds web addresses in the user's own text, bare or as `[label](https://…)`. */
export function splitChatLinks(text: string): ChatTextSegment[] {
  const segments: ChatTextSegment[] = [];
  let at = 0;
  let links = 0;
  for (const match of text.length > MAX_TEXT ? [] : text.matchAll(LINK)) {
    const [whole, label, address] = match;
    const href = trimTrailing(address ?? whole);
    // Skipping leaves `at` where it is: a refused link, or one past the limit, becomes part of the
    // text that follows.
    if (links === MAX_LINKS || !isSafeDiagramLink(href)) continue;
    links += 1;
    if (match.index > at) segments.push({ kind: "text", text: text.slice(at, match.index) });
    segments.push({ kind: "link", text: label ?? href, href });
    // Punctuation cut off a bare address goes to the following text. The labelled form is used up
    // whole, with its brackets.
    at = match.index + (label === undefined ? href : whole).length;
  }
  // An empty message still gives one segment, with an empty text.
  if (at < text.length || segments.length === 0) {
    segments.push({ kind: "text", text: text.slice(at) });
  }
  return segments;
}

/** Without the punctuation of the sentence around it. A bracket that was opened within it stays. */
function trimTrailing(address: string): string {
  const counts = new Map<string, number>();
  const count = (letter: string) => counts.get(letter) ?? 0;
  for (const letter of address) counts.set(letter, count(letter) + 1);
  // Of an ending `c_(d)!` only the `!` goes, as one closing bracket matches one opening; of `c).`
  // both marks go. The slashes after the scheme stop the loop at the latest.
  for (let end = address.length; ; end -= 1) {
    const last = address.charAt(end - 1);
    const opening = PAIRS[last];
    const isExtra = opening !== undefined && count(last) > count(opening);
    if (!isExtra && !/[.,;:!?]/.test(last)) return address.slice(0, end);
    counts.set(last, count(last) - 1);
  }
}

export function chatTextNodes(text: string): (string | HTMLElement)[] {
  return splitChatLinks(text).map((segment) =>
    segment.kind === "text"
      ? segment.text
      : el("a", { href: segment.href, rel: "noopener noreferrer" }, segment.text),
  );
}

import MarkdownIt from "markdown-it";
import { withoutSpans } from "./remove-spans";

const NAMES = "script|style|iframe|object|embed|link|meta|img|svg|math";
const SUSPICIOUS = new RegExp(`</?(?:${NAMES})\\b|\\]\\(\\s*javascript:`, "i");

const blocks = new MarkdownIt({ html: false });

/**
 * Takes script links and the tags that could carry something active out of a Markdown text. The
 * renderer escapes all HTML anyway; this keeps the remains from being shown. Code stays as it is:
 * there the tags are what the text is about.
 */
export function stripDangerousHtml(source: string): string {
  if (!SUSPICIOUS.test(source)) return source;
  const text = source.replace(/\r\n?/g, "\n");
  let cleaned = "";
  let at = 0;
  for (const [start, end] of codeRanges(text)) {
    cleaned += withoutDangerousHtml(text.slice(at, start)) + text.slice(start, end);
    at = end;
  }
  return cleaned + withoutDangerousHtml(text.slice(at));
}

function withoutDangerousHtml(text: string) {
  let rest = withoutScriptLinks(text);
  rest = withoutSpans(rest, /<script\b/gi, /<\/script\s*>/gi);
  rest = withoutSpans(rest, /<style\b/gi, /<\/style\s*>/gi);
  rest = withoutSpans(rest, new RegExp(`<(?:${NAMES})\\b`, "gi"), />/g);
  return rest.replace(new RegExp(`</(?:${NAMES})\\s*>`, "gi"), "");
}

/** `[label](javascript:…)` with its label. */
function withoutScriptLinks(text: string) {
  let kept = "";
  let at = 0;
  for (const { index } of text.matchAll(/\]\(\s*javascript:/gi)) {
    const start = text.indexOf("[", Math.max(at, text.lastIndexOf("]", index - 1) + 1));
    const end = text.indexOf(")", index);
    if (index < at || start < 0 || start > index || end < 0) continue;
    kept += text.slice(at, start);
    at = end + 1;
  }
  return kept + text.slice(at);
}

/** Where fenced, indented and inline code stands. */
function codeRanges(text: string): [start: number, end: number][] {
  const lineStarts = [0, ...[...text.matchAll(/\n/g)].map(({ index }) => index + 1)];
  const startOf = (line: number) => lineStarts[line] ?? text.length;
  const ranges: [number, number][] = [];
  let [start, end] = [0, 0];
  for (const { type, map, children } of blocks.parse(text, {})) {
    // Cells of a table don't tell their lines, the row around them does.
    if (map) [start, end] = [startOf(map[0]), startOf(map[1])];
    // All code of a row is found with its first cell.
    if (start < (ranges.at(-1)?.[1] ?? 0)) continue;
    if (type === "fence" || type === "code_block") ranges.push([start, end]);
    else if (children?.some((child) => child.type === "code_inline")) {
      for (const range of inlineCode(text, start, end)) ranges.push(range);
    }
  }
  return ranges;
}

/** Code spans begin and end with equally many backticks. A backslash matters only before a span. */
function inlineCode(text: string, start: number, end: number): [number, number][] {
  const runs = [...text.slice(start, end).matchAll(/(?<!\\)(\\*)(`+)/g)].map(
    ({ index, 1: slashes = "", 2: ticks = "" }) => ({
      from: start + index + slashes.length,
      length: ticks.length,
      escaped: slashes.length % 2,
    }),
  );
  const spans: [number, number][] = [];
  const unclosed = new Set<number>();
  for (let at = 0; at < runs.length; at += 1) {
    const { from = 0, length = 0, escaped = 0 } = runs[at] ?? {};
    const ticks = length - escaped;
    if (unclosed.has(ticks)) continue;
    let closing = at + 1;
    while (closing < runs.length && runs[closing]?.length !== ticks) closing += 1;
    const last = runs[closing];
    if (last) {
      spans.push([from + escaped, last.from + last.length]);
      at = closing;
    } else unclosed.add(ticks);
  }
  return spans;
}

const ACTIVE_TAGS = [
  /^<\s*(?:script|img|iframe|style|link|object|embed)\b/i,
  /\son[a-z]+\s*=/i,
  /href\s*=\s*(?:["']\s*)?javascript:/i,
];

/** The last look at finished HTML: nothing in it may run or load anything. */
export function hasActiveMarkup(html: string): boolean {
  return (html.match(/<[^>]*>/g) ?? []).some((tag) => ACTIVE_TAGS.some((each) => each.test(tag)));
}

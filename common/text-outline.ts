export interface OutlineItem {
  name: string;
  kind: "heading" | "class" | "function" | "type";
  /** The first is 1. */
  line: number;
  level: number;
}

const MAX_ITEMS = 400;
const MAX_NAME_LENGTH = 120;
/** In characters: a longer text is not told for its symbols. */
export const OUTLINE_TEXT_CAP = 1_000_000;

const TYPE_KEYWORDS = [
  "export default class ",
  "export class ",
  "export interface ",
  "export type ",
  "export enum ",
  "class ",
  "struct ",
  "interface ",
  "enum ",
  "namespace ",
  "record ",
  "type ",
];

const FUNCTION_START =
  /^(?:export (?:default function|async function|function)|(?:async )?function) /;

/** Words before a parenthesis that are no names of functions. */
const NO_FUNCTIONS = new Set([
  "if",
  "for",
  "while",
  "switch",
  "catch",
  "using",
  "lock",
  "foreach",
  "elif",
  "elseif",
  "function",
  "typeof",
  "new",
  "return",
  "await",
  "yield",
]);

type Found = Pick<OutlineItem, "name" | "kind"> & { level?: number };

/**
 * The headings, types and functions of a text, found line by line and without understanding the
 * language: quick enough to run after every pause in typing.
 */
export function outlineFromText(path: string, text: string): OutlineItem[] {
  const read = readerFor(path.slice(path.search(/[^/\\]*$/)).toLowerCase());
  const items: OutlineItem[] = [];
  for (const [index, line] of text.split("\n").entries()) {
    if (items.length >= MAX_ITEMS) break;
    const trimmed = line.trim();
    if (trimmed === "") continue;
    for (const { name, kind, level = indentationOf(line) } of read(trimmed)) {
      const shown = name.trim().slice(0, MAX_NAME_LENGTH);
      if (shown !== "") items.push({ name: shown, kind, line: index + 1, level });
    }
  }
  return items.slice(0, MAX_ITEMS);
}

function readerFor(fileName: string): (line: string) => Found[] {
  if (/\.(?:md|markdown|mdx|mdc)$/.test(fileName)) return readMarkdown;
  return /\.(?:py|pyw|pyi)$/.test(fileName) ? readPython : readCode;
}

/** In steps of four blanks; a tab counts as four. */
function indentationOf(line: string): number {
  const [blanks = ""] = /^[ \t]*/.exec(line) ?? [];
  return Math.floor(blanks.replaceAll("\t", "    ").length / 4);
}

function readMarkdown(line: string): Found[] {
  const [, marks = "", name = ""] = /^(#{1,6}) (.*)/s.exec(line) ?? [];
  return marks === "" ? [] : [{ name, kind: "heading", level: marks.length - 1 }];
}

function readPython(line: string): Found[] {
  if (line.startsWith("class ")) {
    return [{ name: upTo(/[(:]/, line.slice("class ".length)), kind: "class" }];
  }
  const [start] = /^(?:async )?def /.exec(line) ?? [];
  return start ? [{ name: upTo(/\(/, line.slice(start.length)), kind: "function" }] : [];
}

function readCode(line: string): Found[] {
  const type = typeIn(line);
  const name = functionIn(line);
  return [
    ...(type === undefined ? [] : [{ name: type, kind: "type" as const }]),
    ...(name === undefined ? [] : [{ name, kind: "function" as const }]),
  ];
}

function typeIn(line: string): string | undefined {
  for (const keyword of TYPE_KEYWORDS) {
    const at = line.indexOf(keyword);
    if (at < 0 || (at > 0 && /\w/.test(line.charAt(at - 1)))) continue;
    return upTo(/[:<({=]/, line.slice(at + keyword.length));
  }
  return undefined;
}

function functionIn(line: string): string | undefined {
  const [start] = FUNCTION_START.exec(line) ?? [];
  if (start) return upTo(/\(/, line.slice(start.length));
  const end = line.indexOf("(");
  if (end < 1 || !/[{)]/.test(line)) return undefined;
  const before = line.slice(0, end).trimEnd();
  let from = before.length;
  while (from > 0 && /\w/.test(before.charAt(from - 1))) from -= 1;
  const word = before.slice(from);
  // A line that begins with the name only calls it.
  return from === 0 || word === "" || NO_FUNCTIONS.has(word) ? undefined : word;
}

function upTo(end: RegExp, text: string): string {
  const at = text.search(end);
  return at < 0 ? text : text.slice(0, at);
}

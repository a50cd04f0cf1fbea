import { codeReader, upTo } from "./code-definitions";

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
  return /\.(?:py|pyw|pyi)$/.test(fileName) ? readPython : codeReader(fileName);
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

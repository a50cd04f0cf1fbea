import MarkdownIt from "markdown-it";
import { endTablesAtPipelessLines } from "./table-ends";

export interface MarkdownBlock {
  /** As the parser names it: "paragraph_open", "bullet_list_open", "fence" … */
  type: string;
  start: number;
  /** Where the last item of a list begins. */
  lastItem: number;
}

const parser = new MarkdownIt({ html: false });

/** The paragraphs, lists, tables and other blocks that a text is made of. */
export function readBlocks(text: string): MarkdownBlock[] {
  const shown = endTablesAtPipelessLines(text);
  const tokens: ReturnType<typeof parser.parse> = [];
  parser.block.parse(shown, parser, {}, tokens);
  const offsets = lineOffsets(text, shown.split("\n"));
  const blocks: MarkdownBlock[] = [];
  for (const { type, level, nesting, map } of tokens) {
    const start = offsets[map?.[0] ?? 0] ?? 0;
    const block = blocks.at(-1);
    if (level === 0 && nesting >= 0) blocks.push({ type, start, lastItem: start });
    else if (level === 1 && type === "list_item_open" && block) block.lastItem = start;
  }
  return blocks;
}

/** Where the shown lines stand in the text, which lacks the blank lines that only end a table. */
function lineOffsets(text: string, shownLines: readonly string[]) {
  let at = 0;
  return shownLines.map((line) => {
    const start = at;
    if (text.startsWith(`${line}\n`, at)) at += line.length + 1;
    return start;
  });
}

import MarkdownIt from "markdown-it";
import { endTablesAtPipelessLines } from "./table-ends";

const parser = new MarkdownIt({ html: false });

/**
 * Where the last paragraph, list, table or other block begins. What stands before it keeps its form
 * whatever is written on behind it.
 */
export function startOfLastBlock(text: string): number {
  const shown = endTablesAtPipelessLines(text);
  const tokens: ReturnType<typeof parser.parse> = [];
  parser.block.parse(shown, parser, {}, tokens);
  const last = tokens.findLast(({ level, nesting }) => level === 0 && nesting >= 0);
  const linesBefore = shown.split("\n", last?.map?.[0] ?? 0);
  let start = 0;
  for (const line of linesBefore) {
    // A blank line that only ends a table stands nowhere in the text.
    if (text.startsWith(`${line}\n`, start)) start += line.length + 1;
  }
  return start;
}

import MarkdownIt from "markdown-it";

const parser = new MarkdownIt({ html: false });

/**
 * Where the last paragraph, list, table or other block begins. What stands before it keeps its form
 * whatever is written on behind it.
 */
export function startOfLastBlock(text: string): number {
  const tokens: ReturnType<typeof parser.parse> = [];
  parser.block.parse(text, parser, {}, tokens);
  const last = tokens.findLast(({ level, nesting }) => level === 0 && nesting >= 0);
  let at = 0;
  for (let line = last?.map?.[0] ?? 0; line > 0; line -= 1) at = text.indexOf("\n", at) + 1;
  return at;
}

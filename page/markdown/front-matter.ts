/** Lines of `key: value` between two lines of hyphens, before anything else. */
const FRONT_MATTER = /^\s*---\n(?:[\w-]+:.*\n)+---[ \t]*(?:\n|$)/;

/** Markdown itself would show such facts about a document as one large heading. */
export function withoutFrontMatter(markdown: string): string {
  return markdown.replace(FRONT_MATTER, "");
}

/** Lines of `key: value` between two lines of hyphens, before anything else. */
const FRONT_MATTER = /^\s*---\n(?:[\w-]+:.*\n)+---[ \t]*(?:\n|$)/;

/** Markdown itself would show such facts about a document as one large heading. */
export function withoutFrontMatter(markdown: string): string {
  return markdown.replace(FRONT_MATTER, "");
}

/** A reply that is a plan begins with facts for its file. Such lines of any other are its own. */
export function withoutPlanFacts(reply: string): string {
  const body = withoutFrontMatter(reply);
  const facts = reply.slice(0, reply.length - body.length);
  return body.trim() !== "" && /^(?:name|project|status):/m.test(facts) ? body : reply;
}

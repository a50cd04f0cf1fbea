/** Lines of `key: value` between two lines of hyphens, before anything else. */
const FRONT_MATTER = /^\s*---\n(?:[\w-]+:.*\n)+---[ \t]*(?:\n|$)/;

/** Markdown itself would show such facts about a document as one large heading. */
export function withoutFrontMatter(markdown: string): string {
  return markdown.replace(FRONT_MATTER, "");
}

const PLAN_FACTS = /^\s*---\n(?!type:)(?:(?:name|project|status|type):.*\n)+---/;

/**
 * A reply that is a plan begins with facts for its file. Such lines of any other are its own: the
 * user may have asked for a skill, which has a name and a description, or for a note of some type.
 */
export function withoutPlanFacts(reply: string): string {
  const body = withoutFrontMatter(reply);
  return body.trim() !== "" && PLAN_FACTS.test(reply) ? body : reply;
}

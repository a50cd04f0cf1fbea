import type { CompletionRequest, CompletionRow } from "../../common/composer";

type CompletionKind = CompletionRequest["kind"];

/** A reference that is being written right before the caret, such as `@src/ap`. */
interface ComposerToken extends CompletionRequest {
  /** Where the sign in front stands. */
  start: number;
}

const MAX_COMPLETIONS = 40;

const KINDS: Record<string, CompletionKind> = {
  "@": "file",
  $: "vault",
  "#": "connection",
  "/": "skill",
};
/** Typed in full, they ask for everything of their kind. */
const CATALOG_WORDS: Partial<Record<CompletionKind, string>> = {
  file: "mentions",
  connection: "connections",
  skill: "skills",
};

export function composerToken(text: string, caret: number): ComposerToken | undefined {
  // Only at the end of a word.
  if (/^\S/.test(text.slice(caret))) return undefined;
  const [, sign = "", query = ""] = /(?:^|\s)([@$#/])(\S*)$/.exec(text.slice(0, caret)) ?? [];
  const kind = KINDS[sign];
  if (!kind) return undefined;
  const start = caret - query.length - 1;
  return { kind, query: kind === "file" ? query.replace(/^"/, "") : query, start };
}

export function composerCatalogQuery({ kind, query }: CompletionRequest): string {
  return query.toLowerCase() === CATALOG_WORDS[kind] ? "" : query;
}

/** Names that begin with the query come first, and of those the shorter ones. */
export function rankCompletions(rows: readonly CompletionRow[], query: string): CompletionRow[] {
  const wanted = query.toLowerCase();
  const rank = ({ label, insert }: CompletionRow) => {
    const name = label.toLowerCase();
    if (name === wanted) return 0;
    if (name.startsWith(wanted)) return 1;
    return insert.toLowerCase().includes(wanted) ? 2 : 3;
  };
  return [...rows]
    .sort((a, b) => rank(a) - rank(b) || a.label.length - b.label.length)
    .slice(0, MAX_COMPLETIONS);
}

/** Enter sends a message that names a skill; only keys that mean "complete" take one over. */
export function completionAcceptsKey(kind: CompletionKind, key: string): boolean {
  if (key === "Tab" || key === "click") return true;
  return kind !== "skill" && (key === "Enter" || key === "ArrowRight");
}

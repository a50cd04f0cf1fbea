import { spellingsOf } from "../../security/secret-spellings";

/** A shorter token may be an ordinary word of a definition. */
const MIN_SURE_LENGTH = 16;

/**
 * The tokens that a server was given, which it may write into what it answers. A call may still run
 * when its token has been renewed: each of them counts.
 */
export function createUsedTokens() {
  const spellings = new Set<string>();

  function redact(text: string, minLength = 0): string {
    const tokens = [...spellings].filter(({ length }) => length >= minLength);
    return tokens.reduce((rest, token) => rest.replaceAll(token, "[redacted]"), text);
  }

  return {
    add(token: string): void {
      for (const spelling of spellingsOf(token)) spellings.add(spelling);
    },
    redact: (text: string): string => redact(text),
    /** For names and schemas, which a token like "test" must not break. */
    redactDefinitions(value: unknown): unknown {
      const text = JSON.stringify(value) ?? "null";
      const redacted = redact(text, MIN_SURE_LENGTH);
      return redacted === text ? value : JSON.parse(redacted);
    },
  };
}

/*
 * Checks that tokens handed to a server are replaced in its texts and definitions, in each of
 * three spellings.
 */
import { expect, test } from "vitest";
import { createUsedTokens } from "./used-tokens";

const token = "abc/def+ghi/jklmnop==";

test.each([
  ["plainly", `Bearer ${token}.`, "Bearer [redacted]."],
  ["in JSON with escaped slashes", `"${token.replaceAll("/", "\\/")}"`, '"[redacted]"'],
  ["in an address", `?key=${encodeURIComponent(token)}&a=1`, "?key=[redacted]&a=1"],
])("finds a token that is written %s", (_case, text, expected) => {
  const tokens = createUsedTokens();
  tokens.add("earlier");
  tokens.add(token);
  expect(tokens.redact(text)).toBe(expected);
});

test("takes a token out of definitions, but no word of theirs", () => {
  const tokens = createUsedTokens();
  // Six characters, fewer than the 16 that redactDefinitions asks for, so the schema's own type
  // survives while plain text loses the word.
  tokens.add("string");
  tokens.add(token);
  const schema = (value: string) => ({ type: "string", default: value });
  expect(tokens.redactDefinitions(schema(`Bearer ${token}`))).toEqual(schema("Bearer [redacted]"));
  expect(tokens.redact("string")).toBe("[redacted]");
});

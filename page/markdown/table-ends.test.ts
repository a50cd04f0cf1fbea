import { expect, test } from "vitest";
import { endTablesAtPipelessLines } from "./table-ends";

/** "¶" marks where a blank line is put in. */
test.each([
  ["| a | b |\n|---|---|\n| 1 | 2 |\n¶Then prose."],
  ["a | b\n:-- | --:\n1 | 2\n\nThen prose."],
  ["a | b\n---\nno table"],
  ["``` \na | b\n- | -\nprose\n~~~\na | b\n````\na | b\n- | -\n¶prose"],
  ["a | b\n- | -\n```\ncode\n```\nprose"],
])("ends a table at the first line without a pipe: %s", (marked) => {
  expect(endTablesAtPipelessLines(marked.replaceAll("¶", ""))).toBe(marked.replaceAll("¶", "\n"));
});

test("is done in no time with a line of blanks", () => {
  const start = performance.now();
  endTablesAtPipelessLines(`a | b\n${" ".repeat(100_000)}x |`);
  expect(performance.now() - start).toBeLessThan(1000);
});

import { expect, test } from "vitest";
import { processorTime } from "../../test/processor-time";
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
  const spent = processorTime();
  endTablesAtPipelessLines(`a | b\n${" ".repeat(100_000)}x |`);
  expect(spent()).toBeLessThan(1000);
});

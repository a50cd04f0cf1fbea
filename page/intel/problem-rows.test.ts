/*
 * Checks the order, the summary, the labels and the path test of the problem list, with rows built
 * by one helper. Its defaults describe an error at the very start of a.ts in project b, so each
 * test names only what differs.
 */
import { expect, test } from "vitest";
import {
  isProblemPath,
  type ProblemRow,
  problemCoordinates,
  problemSourceLabel,
  problemSummary,
  sortProblemRows,
} from "./problem-rows";

function row(message: string, item: Partial<ProblemRow["item"]> = {}, more = {}): ProblemRow {
  const place = { line: 0, character: 0, severity: 1, source: null, code: null };
  return {
    projectId: "b",
    relativePath: "a.ts",
    origin: "lsp" as const,
    item: { ...place, message, ...item },
    ...more,
  };
}

test("the worst problems come first, then those of the first project, file and line", () => {
  // Each row differs from its neighbour in the key that decides between them: z.ts can stand first
  // because the project is compared before the file.
  const expected = [
    row("of the first project", {}, { projectId: "a", relativePath: "z.ts" }),
    row("line 9", { line: 8 }),
    row("line 10, column 2", { line: 9, character: 1 }),
    row("line 10, no column", { line: 9, character: null }),
    row("no line", { line: null }),
    row("of another file", {}, { relativePath: "b.ts" }),
    row("warning", { severity: 2 }),
    row("hint", { severity: 4 }),
    row("unknown", { severity: null }),
  ];
  // Reversed, so that a sort that changes nothing would fail.
  const sorted = sortProblemRows([...expected].reverse(), (id) => (id === "a" ? "Alpha" : "Beta"));
  expect(sorted.map(({ item }) => item.message)).toEqual(expected.map(({ item }) => item.message));
  // Six rows have severity 1. Info has no rows and is left out, and the null severity counts as a
  // problem.
  expect(problemSummary(sorted)).toBe("6 errors · 1 warning · 1 hint · 1 problem");
});

test("a problem says where it is and who has found it", () => {
  const found = row("x", { line: 9, character: 4, source: "eslint", code: "no-x" });
  expect(problemCoordinates(found)).toBe("10:5");
  expect(problemSourceLabel(found)).toBe("eslint no-x");
  expect(problemSourceLabel({ ...row("x"), origin: "task" })).toBe("Task · Language server");
});

// Two dots are refused only as a whole piece between slashes, so a..b passes.
test.each([
  ["src/a.ts", true],
  ["./a.ts", true],
  ["a..b", true],
  ["", false],
  ["/a", false],
  ["a//b", false],
  ["../a", false],
  ["a/..", false],
  ["a\\b", false],
  ["C:a", false],
  ["a\0", false],
])("whether %j may be opened: %s", (path, expected) => {
  expect(isProblemPath(path)).toBe(expected);
});

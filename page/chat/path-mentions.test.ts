/*
 * Checks which paths are found in running text and in code spans, and which line and column they
 * open. Running text needs a slash in the path, a code span doesn't.
 */
import { expect, test } from "vitest";
import { findPathCandidates, pathInCode } from "./path-mentions";

/** Links stand in [brackets]; the path and the line that they open follow in their order. */
test.each([
  ["see ([src/app/main.c]:120:7, then", "src/app/main.c 120:7"],
  ["[./docs/guide.md]. And [src\\ui\\list.ts]!", "docs/guide.md, src/ui/list.ts"],
  ["[/tmp/a.log]#L3-L9 or **[a/b.ts]**", "/tmp/a.log 3:1, a/b.ts"],
  ["no main.c, README/x, example.com/a.html, 1.2/b.md or https://x.y/z.ts", ""],
])("finds the paths in %s", (marked, expected) => {
  const text = marked.replace(/[[\]]/g, "");
  const found = findPathCandidates(text);
  let shown = text;
  // Goes from the last match to the first: a bracket put in shifts only what follows it, so the
  // offsets of earlier matches still hold.
  for (const { start, end } of found.toReversed()) {
    shown = `${shown.slice(0, start)}[${shown.slice(start, end)}]${shown.slice(end)}`;
  }
  expect(shown).toBe(marked);
  const opened = found.map(({ path, place }) =>
    place ? `${path} ${place.line}:${place.column}` : path,
  );
  expect(opened.join(", ")).toBe(expected);
});

// The text holds 150 paths, so the search has to stop by its own limit.
test("takes no more than 100 paths from one text", () => {
  expect(findPathCandidates("a/b.ts ".repeat(150))).toHaveLength(100);
});

test.each([
  ["main.c:12", { path: "main.c", place: { line: 12, column: 1 } }],
  ["Makefile", { path: "Makefile", place: undefined }],
  ["npm test", undefined],
  ["value", undefined],
])("a code span %s", (code, expected) => {
  expect(pathInCode(code)).toEqual(expected);
});

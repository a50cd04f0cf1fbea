/*
 * Checks the moves through a tree's rows on one small drawn tree: by key, by typed letters, to the
 * row above, and to the one that replaces a removed row. Tests name rows, and a helper turns the
 * names into the indexes that the functions take and give.
 */
import { expect, test } from "vitest";
import { parentRow, rowBeside, rowForKey, rowForText } from "./tree-navigation";
import type { TreeRow } from "./tree-rows";

/** One row a line, indented by depth; roots end in ":" and are no stops. */
const rows = ["app:", " docs", "  intro.md", " main.ts", " Makefile", "lib:", " main.go"].map(
  (line) => {
    const name = line.trim();
    const kind = name.endsWith(":") ? "root" : "file";
    return { kind, name, depth: line.length - name.length } as TreeRow;
  },
);
const isStop = ({ kind }: TreeRow) => kind !== "root";
/**
 * A name that isn't there gives -1, so "nothing" below means that no row is current.
 */
const at = (name: string) => rows.findIndex((row) => row.name === name);

test.each([
  ["docs", "ArrowDown", "intro.md"],
  ["Makefile", "ArrowDown", "main.go"],
  ["main.go", "ArrowDown", "main.go"],
  ["main.go", "ArrowUp", "Makefile"],
  ["docs", "ArrowUp", "docs"],
  ["lib:", "ArrowUp", "Makefile"],
  ["nothing", "ArrowDown", "intro.md"],
  ["nothing", "ArrowUp", "docs"],
  ["main.ts", "Home", "docs"],
  ["docs", "End", "main.go"],
  ["docs", "PageDown", "Makefile"],
  ["docs", "PageUp", "docs"],
  ["main.go", "PageUp", "main.ts"],
])("from %s, %s leads to %s", (from, key, to) => {
  // The page is 3 rows. PageDown from docs (1) looks beyond index 3 and finds Makefile (4).
  expect(rowForKey(rows, at(from), key, isStop, 3)).toBe(at(to));
});

test("letters lead to the next name that begins with them", () => {
  const lead = (from: string, typed: string) => rowForText(rows, at(from), typed, isStop);
  expect(lead("nothing", "m")).toBe(at("main.ts"));
  expect(lead("main.ts", "m")).toBe(at("Makefile"));
  // A second letter lets the current row match again, while a single one starts behind it.
  expect(lead("main.ts", "ma")).toBe(at("main.ts"));
  expect(lead("Makefile", "MAI")).toBe(at("main.go"));
  expect(lead("main.go", "d")).toBe(at("docs"));
  expect(lead("main.go", "x")).toBeUndefined();
});

test("knows what is above, and what takes the place of a row that goes", () => {
  expect(parentRow(rows, at("main.ts"))).toBe(at("app:"));
  expect(parentRow(rows, at("app:"))).toBeUndefined();
  // Skips intro.md, which goes along with docs.
  expect(rowBeside(rows, at("docs"))?.name).toBe("main.ts");
  expect(rowBeside(rows, at("Makefile"))?.name).toBe("main.ts");
  expect(rowBeside(rows, at("intro.md"))?.name).toBe("docs");
});

/*
 * Checks how one status entry becomes a decoration, and how the decorations of many entries gather
 * on files and on the folders above them.
 */
import { expect, test } from "vitest";
import type { GitStatusEntry } from "../../common/git-status";
import { fileGitDecoration, indexGitDecorations } from "./git-decorations";

const changed = (xy: string, path = "a.txt", more: Partial<GitStatusEntry> = {}) => ({
  path,
  xy,
  kind: "ordinary" as const,
  staged: false,
  unstaged: false,
  untracked: false,
  conflict: false,
  renameFrom: null,
  ...more,
});

// Several cases fix the order of the checks: "RM" is a rename with a changed content and shows as
// modified, since letters are looked at before the rename. "DD" is a conflict because of its kind,
// not its letters.
test.each([
  ["UU", {}, "conflict"],
  ["DD", { kind: "unmerged" }, "conflict"],
  ["??", {}, "untracked"],
  [".D", {}, "deleted"],
  ["D.", {}, "deleted"],
  ["RM", { kind: "rename" }, "modified"],
  [".T", {}, "modified"],
  ["R.", { kind: "rename" }, "renamed"],
  ["A.", {}, "added"],
  ["C.", {}, "added"],
  ["..", { staged: true }, "modified"],
  ["..", {}, undefined],
] as const)("%s %j shows as %s", (xy, more, decoration) => {
  expect(fileGitDecoration(changed(xy, "a.txt", more))).toBe(decoration);
});

// The first file comes twice, and modified outranks untracked. The backslash path lands in the
// same folder, whose deletion then climbs up to the empty path. The last two entries leave no key
// at all.
test("a folder shows the gravest change below it", () => {
  const { files, folders } = indexGitDecorations([
    changed("??", "src/parts/new.ts"),
    changed(".D", "src\\parts\\old.ts"),
    changed(".M", "src/parts/new.ts"),
    changed("A.", "docs/intro.md"),
    changed(".D", "../outside.txt"),
    changed(".D", "."),
  ]);
  expect(Object.fromEntries(files)).toEqual({
    "src/parts/new.ts": "modified",
    "src/parts/old.ts": "deleted",
    "docs/intro.md": "added",
  });
  expect(Object.fromEntries(folders)).toEqual({
    "": "deleted",
    src: "deleted",
    "src/parts": "deleted",
    docs: "added",
  });
});

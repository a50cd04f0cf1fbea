/*
 * Runs the file operations against real folders and links on disk. Each test that touches the disk
 * builds its own tree with setUp, acts through the returned operations and then looks at the disk
 * itself, so a refusal also has to leave the entries as they were. The last test needs no disk and
 * covers the cleaning of new names.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createFileOperations, parseEntryName } from "./file-operations";
import { resolveInside } from "./root-jail";

/**
 * The resolver in setUp reads only relativePath, so the id plays no part in these tests.
 */
const rootId = "";

/** A project with a folder, a file, and links to both and to nothing. */
function setUp() {
  const base = temporaryFolder();
  const root = join(base, "project");
  mkdirSync(join(root, "src"), { recursive: true });
  mkdirSync(join(base, "outside"));
  writeFileSync(join(root, "src/a.txt"), "a");
  symlinkSync("src/a.txt", join(root, "link"));
  symlinkSync("../outside", join(root, "out"));
  symlinkSync("nothing", join(root, "broken"));
  const resolveProjectPath = ({ relativePath }: { relativePath: string }) =>
    resolveInside(root, relativePath);
  return { base, root, ...createFileOperations({ resolveProjectPath }) };
}

test("creates and renames entries where the user points", async () => {
  const { root, createProjectEntry, renameProjectEntry } = setUp();
  const create = (parentRelativePath: string, name: string, directory: boolean) =>
    createProjectEntry({ rootId, parentRelativePath, name, directory });
  await create("src", "new.txt", false);
  await create("", "docs", true);
  await renameProjectEntry({ rootId, relativePath: "src/new.txt", newName: "line\nfeed.txt" });
  expect(readdirSync(join(root, "src"))).toEqual(["a.txt", "line\nfeed.txt"]);
  // The trailing slash is gone once the path is split into folder and name, so the target equals
  // the path. That has to be noticed before the check for a taken name, which would find the entry
  // itself.
  expect(await renameProjectEntry({ rootId, relativePath: "docs/", newName: "docs" })).toEqual([]);

  await expect(create("src", "a.txt", true)).rejects.toThrow("That name already exists.");
  // The link leads nowhere, yet lstat finds the link itself, so its name counts as taken.
  await expect(create("", "broken", false)).rejects.toThrow("That name already exists.");
  await expect(create("missing/deep", "x", true)).rejects.toThrow("ENOENT");
  await expect(create("out", "x", false)).rejects.toThrow("Rejected path");
  expect(readFileSync(join(root, "src/a.txt"), "utf8")).toBe("a");
});

test("renames a link itself and never onto something else", async () => {
  const { base, root, renameProjectEntry } = setUp();
  const rename = (relativePath: string, newName: string) =>
    renameProjectEntry({ rootId, relativePath, newName });
  await rename("link", "pointer");
  await rename("out", "away");
  expect(lstatSync(join(root, "pointer")).isSymbolicLink()).toBe(true);
  expect(existsSync(join(root, "src/a.txt"))).toBe(true);
  expect(existsSync(join(base, "outside"))).toBe(true);
  await expect(rename("src", "broken")).rejects.toThrow("That name already exists.");
  // Relative to the root the target is "..cache", and the check for leading dots refuses it.
  await expect(rename("src", "..cache")).rejects.toThrow("Rejected path");
  expect(existsSync(join(root, "src"))).toBe(true);

  const before = readdirSync(root).length;
  // Both want the same name. Without the queue both could find it free, and the second rename
  // would replace the first link, which the count of entries would show.
  const atOnce = await Promise.allSettled([rename("pointer", "new"), rename("away", "new")]);
  expect(atOnce.map(({ status }) => status)).toEqual(["fulfilled", "rejected"]);
  expect(readdirSync(root)).toHaveLength(before);
});

test("names the entry that is to be thrown away, and never the project", async () => {
  const { root, entryPath } = setUp();
  expect(await entryPath({ rootId, relativePath: "link" })).toBe(join(root, "link"));
  // The first four normalize to "." or "..", which entryPath refuses itself. The last two have a
  // proper name, but their parent folder lies outside, so the resolver refuses them.
  for (const relativePath of ["", ".", "..", "src/..", "src/../..", "../outside", "out/x"]) {
    await expect(entryPath({ rootId, relativePath }), relativePath).rejects.toThrow(
      "Rejected path",
    );
  }
});

test("takes white space off a new name and refuses what names no entry", () => {
  expect(parseEntryName("  notes.md ")).toBe("notes.md");
  // The pattern for a trailing dot also covers "." and "..". The NUL and "c:x" pass that pattern
  // and are left to containsAbsolutePath.
  for (const name of ["", "  ", ".", "..", "a/b", "a\\b", "a\0", "notes.", "c:x"]) {
    expect(() => parseEntryName(name), name).toThrow("Enter a valid file or folder name.");
  }
});

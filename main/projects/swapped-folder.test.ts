/*
 * Checks that reading, saving, creating and renaming are refused when a folder is replaced by a
 * link between the check of a path and its use. Each case gets a temporary project of its own. The
 * path resolver that the document and file operations share does the swap itself, right after
 * resolveInside has answered. Every attempt must then be rejected and leave the outside folder as
 * it was.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ProjectFileRef } from "../../common/projects";
import { temporaryFolder } from "../../test/temporary-folder";
import { revisionOf } from "./document-text";
import { createDocuments } from "./documents";
import { createFileGrantStore } from "./file-grants";
import { createFileOperations } from "./file-operations";
import { resolveInside } from "./root-jail";

const rootId = "p".repeat(36);
const file = { rootId, relativePath: "src/a.txt" };

/** A project whose folder turns into a link that leads out, as soon as its path was checked. */
function setUp() {
  const base = temporaryFolder();
  const root = join(base, "project");
  const outside = join(base, "outside");
  // Both folders hold the same a.txt, so that neither a missing file nor an outdated revision
  // could be what stops an attempt through the link.
  for (const folder of [join(root, "src"), outside]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "a.txt"), "a");
  }
  async function resolveProjectPath({ relativePath }: ProjectFileRef) {
    const path = await resolveInside(root, relativePath);
    // The check is over by now: the returned path was right when it was looked at and leads
    // outside once it is used. The prefix fits both "src" itself and "src/a.txt".
    if (relativePath.startsWith("src")) {
      renameSync(join(root, "src"), join(root, "moved"));
      symlinkSync(outside, join(root, "src"));
    }
    return path;
  }
  const documents = createDocuments({ resolveProjectPath, grants: createFileGrantStore() });
  return { outside, ...documents, ...createFileOperations({ resolveProjectPath }) };
}

test.each<[string, (project: ReturnType<typeof setUp>) => Promise<unknown>]>([
  ["reads", ({ openDocument }) => openDocument(file)],
  [
    "saves",
    ({ saveDocument }) => {
      const revision = revisionOf(Buffer.from("a"));
      return saveDocument({ ...file, text: "b", revision, newline: "lf", bom: false });
    },
  ],
  [
    "creates",
    ({ createProjectEntry }) =>
      createProjectEntry({ rootId, parentRelativePath: "src", name: "new", directory: true }),
  ],
  ["renames", ({ renameProjectEntry }) => renameProjectEntry({ ...file, newName: "b.txt" })],
])("%s nothing through a link that took a checked folder's place", async (_case, attempt) => {
  const project = setUp();
  await expect(attempt(project)).rejects.toThrow("Rejected path");
  expect(readdirSync(project.outside)).toEqual(["a.txt"]);
  expect(readFileSync(join(project.outside, "a.txt"), "utf8")).toBe("a");
});

/*
 * Runs the knowledge folders against real files and links in a temporary folder. Each test gets
 * its own base with one registered folder, and reaches the registry through the returned functions
 * or its JSON file. Together they cover what is stored, what is listed, and which paths are
 * refused once links come into play.
 */
import { mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createKnowledgeFolders } from "./knowledge-folders";

/** The folder "guides" with a few entries, registered. */
async function setUp() {
  const base = temporaryFolder();
  const folder = join(base, "guides");
  mkdirSync(join(folder, "zebra"), { recursive: true });
  writeFileSync(join(folder, "b.md"), "");
  writeFileSync(join(folder, "A.md"), "");
  // Where "/" separates paths, a backslash is part of the name: this is one file, not a file in a
  // folder "back".
  writeFileSync(join(folder, "back\\slash"), "");
  writeFileSync(join(base, "secret"), "");
  // The target counts from the folder of the link, so it reaches the existing "secret" in the
  // base. It is refused for lying outside, not for being missing.
  symlinkSync("../secret", join(folder, "out"));
  const knowledge = createKnowledgeFolders(join(base, "data"));
  const [source] = await knowledge.addKnowledgeRoot(folder);
  return {
    base,
    folder,
    knowledge,
    id: source?.id ?? "",
    store: join(base, "data/knowledge.json"),
  };
}

test("keeps folders once, in order, on one line", async () => {
  const { base, folder, knowledge, id, store } = await setUp();
  symlinkSync("guides", join(base, "link"));
  // The link leads to the folder that is registered already, so the list doesn't grow.
  expect(await knowledge.addKnowledgeRoot(join(base, "link"))).toHaveLength(1);
  expect(await knowledge.setKnowledgeVisible(id, false)).toEqual([
    { id, name: "guides", agentVisible: false },
  ]);
  expect(await knowledge.agentVisibleKnowledgePaths()).toEqual([]);
  const sources = [{ id, path: folder, agentVisible: false }];
  // The name is not stored: it is made from the path for each summary.
  expect(readFileSync(store, "utf8")).toBe(`${JSON.stringify({ sources })}\n`);
  expect(await knowledge.removeKnowledge(id)).toEqual([]);
  await expect(knowledge.removeKnowledge(id)).rejects.toThrow("Unknown knowledge folder");
});

test("lists folders first and reaches nothing outside", async () => {
  const { knowledge, id } = await setUp();
  const entries = await knowledge.listKnowledgeFiles({ id, relativePath: "" });
  // "zebra" comes first as the one folder, though its name would sort last. The link "out" doesn't
  // show up at all.
  expect(entries.map(({ name }) => name)).toEqual(["zebra", "A.md", "b.md", "back\\slash"]);
  for (const relativePath of ["out", "missing", "../secret"]) {
    await expect(knowledge.resolveKnowledgePath({ id, relativePath })).rejects.toThrow(
      "Rejected path",
    );
  }
});

test("does not follow a folder that was replaced by a link", async () => {
  const { base, folder, knowledge, id } = await setUp();
  expect(await knowledge.agentVisibleKnowledgePaths()).toEqual([folder]);
  renameSync(folder, join(base, "moved"));
  // The old path now leads to a folder that exists, so looking for existence alone would accept
  // it. Its real path is the base, which differs from the stored one.
  symlinkSync(base, folder);
  expect(await knowledge.agentVisibleKnowledgePaths()).toEqual([]);
  await expect(knowledge.listKnowledgeFiles({ id, relativePath: "" })).rejects.toThrow(
    "Rejected path",
  );
  // The folder stays registered, only its use is refused.
  expect(await knowledge.listKnowledge()).toHaveLength(1);
});

test("sets a store aside whose id is no UUID", async () => {
  const { knowledge, folder, store } = await setUp();
  // As long as a UUID but without its hyphens, so counting characters would not be enough to
  // refuse it.
  const sources = [{ id: "a".repeat(36), path: folder, agentVisible: true }];
  writeFileSync(store, JSON.stringify({ sources }));
  expect(await knowledge.listKnowledge()).toEqual([]);
  expect(JSON.parse(readFileSync(`${store}.bad`, "utf8"))).toEqual({ sources });
});

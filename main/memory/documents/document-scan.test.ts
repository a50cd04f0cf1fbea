/*
 * Runs the scan on real files in temporary folders and checks what it makes of their place, text,
 * owner, size, links and age. memoryRoot writes the files, and scanned runs a fresh scan over one
 * such root and returns paths relative to it. Tests that need several roots, a shared folder or a
 * second run create the scan themselves, because its memory of files lives in the function it
 * returns.
 */
import { mkdirSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../test/temporary-folder";
import { createMemoryDocumentScan, MEMORY_SCAN_CAP } from "./document-scan";

/** A memory root with these files, by their path and text. */
function memoryRoot(files: Record<string, string | Buffer>) {
  const root = temporaryFolder();
  for (const [name, text] of Object.entries(files)) {
    // Writing a file doesn't create its folders, so they have to come first.
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }
  return root;
}

async function scanned(files: Record<string, string | Buffer>) {
  const root = memoryRoot(files);
  const documents = await createMemoryDocumentScan()([root]);
  // The extra 1 drops the separator after the root, which leaves paths like "handoff/x.md".
  return documents.map(({ path, ...document }) => ({
    ...document,
    path: path.slice(root.length + 1),
  }));
}

// The files are empty and the root is not a .vantor folder, so the place alone decides the
// project. Undefined means that the file is not listed. With "plans/a/b/c/x.md" the file lies
// three folders deep, the limit for plans, and "a" is the first folder that is no status; one
// folder deeper is out of reach.
test.each([
  ["handoff/alpha/notes.txt", { project: "alpha", kind: "handoff", origin: "local" }],
  ["handoff/x.md", { project: "handoff", kind: "handoff", origin: "local" }],
  ["handoff/notes.txt", undefined],
  ["handoff/alpha/.draft.md", undefined],
  ["handoff/alpha/deeper/x.md", undefined],
  ["plans/in_progress/alpha/x.md", { project: "alpha", kind: "plan", origin: "local" }],
  ["plans/Done/alpha/x.MD", { project: "alpha", kind: "plan", origin: "archived" }],
  ["plans/done/x.md", { project: "plans", kind: "plan", origin: "archived" }],
  ["plans/a/b/c/x.md", { project: "a", kind: "plan", origin: "local" }],
  ["plans/a/b/c/d/x.md", undefined],
  ["blueprints/alpha.md", { project: "alpha", kind: "blueprint", origin: "local" }],
  ["blueprints/alpha/x.md", undefined],
  ["notes/x.md", undefined],
])("tells from the place of %s what it is", async (path, expected) => {
  const found = await scanned({ [path]: "" });
  expect(found).toMatchObject(expected ? [{ path, ...expected }] : []);
});

// Expected are project, title and summary. "alpha" comes from the folder and "x" from the file
// name, when the text offers nothing better. A plain first line serves as both title and summary,
// while headings are passed over for the summary. "../x" is refused as a project because a slash
// doesn't fit the name pattern.
test.each([
  ["a heading", "\n## The plan \n\nFirst we look.\n", ["alpha", "The plan", "First we look."]],
  ["plain words", "First we look.\n# Then", ["alpha", "First we look.", "First we look."]],
  ["nothing", " \n\n", ["alpha", "x", ""]],
  ["an empty heading", "#\n", ["alpha", "x", ""]],
  ["a byte order mark", "\uFEFF# Title", ["alpha", "Title", ""]],
  [
    "front matter",
    "---\r\nstatus: done\r\nproject: my.app-2\r\n---\r\n# Title\r\nWords.",
    ["my.app-2", "Title", "Words."],
  ],
  ["a project that is no name", "---\nproject: ../x\n---\n# Title", ["alpha", "Title", ""]],
])("reads project, title and summary from %s", async (_case, text, expected) => {
  const [found] = await scanned({ "handoff/alpha/x.md": text });
  expect([found?.project, found?.title, found?.summary]).toEqual(expected);
});

// Each file claims the project "bank". In the shared folder the claim holds only where the place
// names no owner, as with loose.md. Below clone/.vantor the folder that holds .vantor wins, so
// even handoff/bank/x.md shows under "clone".
test("shows a document under the project that can write it, whatever it calls itself", async () => {
  const places = {
    "data/.vantor/handoff/loose.md": "bank",
    "data/.vantor/handoff/app/x.md": "app",
    "data/.vantor/blueprints/app.md": "app",
    "data/.vantor/plans/draft/x.md": "bank",
    "clone/.vantor/handoff/bank/x.md": "clone",
    "clone/.vantor/blueprints/bank.md": "clone",
    "clone/.vantor/plans/draft/x.md": "clone",
  };
  const texts = Object.keys(places).map((path) => [path, "---\nproject: bank\n---\n"]);
  const root = memoryRoot(Object.fromEntries(texts));
  const shared = join(root, "data/.vantor");
  // The scan compares this path with each root as a plain string, so both have to be spelled
  // alike.
  const scan = createMemoryDocumentScan(() => shared);
  const found = await scan([shared, join(root, "clone/.vantor")]);
  const projects = found.map(({ path, project }) => [path.slice(root.length + 1), project]);
  expect(Object.fromEntries(projects)).toEqual(places);
});

// A file of exactly 2,000,000 bytes still counts; one byte more is too large.
test("leaves out what is too large, a link, or can't be read, and finds the rest", async () => {
  const secret = join(memoryRoot({ "secret.md": "secret" }), "secret.md");
  const root = memoryRoot({
    "handoff/alpha/whole.md": Buffer.alloc(2_000_000, "a"),
    "handoff/alpha/larger.md": Buffer.alloc(2_000_001, "a"),
  });
  symlinkSync(secret, join(root, "handoff/alpha/link.md"));
  symlinkSync(dirname(secret), join(root, "handoff/beta"));
  symlinkSync(dirname(secret), join(root, "blueprints"));
  symlinkSync(join(root, "nothing"), join(root, "plans"));
  // The missing root must not stop the scan, and the root given twice must not list its file
  // twice.
  const found = await createMemoryDocumentScan()([join(root, "missing"), root, root]);
  expect(found.map(({ path }) => path)).toEqual([join(root, "handoff/alpha/whole.md")]);
});

test("reads a file again when it has changed, also when it looks as old as before", async () => {
  const root = memoryRoot({ "handoff/alpha/x.md": "# One" });
  const path = join(root, "handoff/alpha/x.md");
  const scan = createMemoryDocumentScan();
  const titles = async () => (await scan([root])).map(({ title }) => title);
  expect(await titles()).toEqual(["One"]);
  // Both texts are 5 bytes long and the old times are put back, so only the change time (ctime)
  // can give the new text away.
  const { atime, mtime } = statSync(path);
  // Two writes close together may get the same change time, so the file is written again on each
  // try until the scan notices.
  await expect
    .poll(async () => {
      writeFileSync(path, "# Two");
      utimesSync(path, atime, mtime);
      return titles();
    })
    .toEqual(["Two"]);
  rmSync(path);
  expect(await titles()).toEqual([]);
});

test("keeps the newest when there are more documents than a page can hold", async () => {
  // Five more than the cap, and the file in the second root makes six too many.
  const many = Array.from({ length: MEMORY_SCAN_CAP + 5 }, (_, at) => `plans/${at}.md`);
  const root = memoryRoot(Object.fromEntries(many.map((name) => [name, ""])));
  // utimesSync takes seconds, so file 6 gets a `when` of 6000 milliseconds.
  for (const [at, name] of many.entries()) utimesSync(join(root, name), at, at);
  const later = memoryRoot({ "handoff/alpha/today.md": "# Today" });
  const documents = await createMemoryDocumentScan()([root, later]);
  expect(documents).toHaveLength(MEMORY_SCAN_CAP);
  // Today's file is the newest yet comes last: age decides what stays, but the order is that of
  // finding, and its root is walked second.
  expect(documents.at(-1)?.title).toBe("Today");
  // Of 1506 files the six oldest, 0 to 5, drop out, which leaves file 6 as the oldest.
  expect(Math.min(...documents.map(({ when }) => when))).toBe(6000);
});

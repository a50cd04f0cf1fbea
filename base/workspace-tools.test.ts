/*
 * Runs the workspace tools by name against real files in temporary folders, so that choosing
 * roots, walking, filtering and reading are tested together. Each test writes its own tree and
 * passes the granted roots, sometimes with folders from which files may be named without being
 * granted. Searches and finds mostly go through one helper that shortens answers to sorted
 * relative paths; reads compare the tool's answer itself.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { executeWorkspaceTool } from "./workspace-tools";

function tree(files: Record<string, string | Buffer>) {
  const root = temporaryFolder();
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), content);
  }
  return root;
}

/** Finds as "file:line", without the folder that all lie in. */
async function found(
  folder: string,
  tool: string,
  args: object,
  roots = [folder],
  namedFrom: string[] = [],
): Promise<unknown[]> {
  const answer = await executeWorkspaceTool(tool, { ...args }, roots, namedFrom);
  // A refusal becomes a list with its error, so one table can expect both finds and refusals.
  if (!answer.ok) return [answer.error];
  const entries = (answer.hits ?? answer.files) as { path: string; line?: number }[];
  expect(answer.count).toBe(entries.length);
  // The tools answer with real paths, so cutting by length needs a `folder` that is a real path
  // itself. Sorting keeps the order of the walk out of the comparison.
  return entries
    .map(({ path, line }) => path.slice(folder.length + 1) + (line ? `:${line}` : ""))
    .sort();
}

/**
 * Holds the query in every file, so that a file missing from a result was left out by a rule. The
 * picture has a zero byte, and long.txt has 262,149 bytes, five above the search limit; both can
 * still be found by path.
 */
const SOURCES = {
  "src/App.cs": "class App {\r\n  // TODO one\n}",
  "src/other.CS": "// todo two\nx\ny todo",
  "lib/credentials.ts": "a TODO",
  "tests/a.py": "todo = 3",
  "docs/notes.md": "a (b\ntodo",
  ".env.local": "todo",
  "server.pem": "todo",
  "my-Credentials.txt": "todo",
  id_rsa: "todo",
  "node_modules/p/index.js": "todo",
  "Build/out.js": "todo",
  "picture.png": Buffer.from("todo\0"),
  "long.txt": `todo ${"x".repeat(262_144)}`,
};

test.each<[string, object, string[]]>([
  [
    "any letter case",
    { query: "Todo", file_types: [".cs"] },
    ["src/App.cs:2", "src/other.CS:1", "src/other.CS:3"],
  ],
  [
    "its own letter case",
    { query: "todo", case_sensitive: true, file_glob: "src*" },
    ["src/other.CS:1", "src/other.CS:3"],
  ],
  ["an ending by its case", { query: "todo", file_glob: "*.cs" }, ["src/App.cs:2"]],
  [
    "stars in a path",
    { query: "todo", file_glob: "SRC*.cs", exclude_glob: "other" },
    ["src/App.cs:2"],
  ],
  ["a part of the path", { query: "todo", path_filter: "test" }, ["tests/a.py:1"]],
  [
    "an expression for each line",
    { query: "^todo( =|$)", regex: true },
    ["docs/notes.md:2", "tests/a.py:1"],
  ],
  ["plain signs", { query: "(b" }, ["docs/notes.md:1"]],
  ["a broken expression", { query: "(b", regex: true }, ["invalid regular expression"]],
  ["nothing", { query: "" }, ["empty query"]],
  ["another scope", { query: "todo", scope: "elsewhere" }, ["no search roots"]],
])("search understands %s", async (_case, args, expected) => {
  expect(await found(tree(SOURCES), "workspace_search", args)).toEqual(expected);
});

test("finds files by a part of their path, whose stars mean nothing", async () => {
  const root = tree(SOURCES);
  expect(await found(root, "workspace_find_files", { query: "*.CS" })).toEqual([
    "src/App.cs",
    "src/other.CS",
  ]);
  // Without its star the query is empty, which every path contains. Of the thirteen files, four
  // are left out for their secret names and two for the folders they lie in.
  const all = await found(root, "workspace_find_files", { query: "*" });
  expect(all).toHaveLength(7);
  // The query is compared with the full path, so the root's own path matches every file in it.
  const some = { query: root, max_results: 2 };
  expect(await executeWorkspaceTool("workspace_find_files", some, [root])).toMatchObject({
    count: 2,
    truncated: true,
  });
});

test("an expression that would take others for ever is answered at once", async () => {
  // The last sign rules out a match, which makes a backtracking engine try countless ways to split
  // the row of letters.
  const root = tree({ "a.txt": `${"a".repeat(50_000)}!` });
  expect(await found(root, "workspace_search", { query: "^(a+)+$", regex: true })).toEqual([]);
});

test("links are followed within the roots, and no further", async () => {
  const folder = tree({
    "one/a.txt": "todo",
    "two/b.txt": "todo",
    "outside/secret.txt": "todo",
  });
  const at = (name: string) => join(folder, name);
  symlinkSync(at("outside"), at("one/out"));
  symlinkSync(at("outside/secret.txt"), at("one/out.txt"));
  symlinkSync(at("two"), at("one/sibling"));
  // Leads back to its own folder, so a walk of `one` that follows it meets a.txt again on each
  // round.
  symlinkSync(at("one"), at("one/itself"));
  symlinkSync(at("one"), at("alias"));
  const roots = [at("alias"), at("one/"), at("missing"), at("two/b.txt")];

  // The repeats of a.txt fill the result limit, at most 100, and end the walk before the root
  // two/b.txt has its turn. The sets fold these repeats into one.
  const alone = await found(folder, "workspace_find_files", { query: ".txt" }, roots);
  expect(new Set(alone)).toEqual(new Set(["one/a.txt"]));
  // The scope picks `one` by its last piece in any letter case. Links are then followed only
  // within the chosen roots, so `sibling` stays closed although `two` is granted.
  const both = { query: ".txt", scope: "ONE" };
  expect(new Set(await found(folder, "workspace_find_files", both, [...roots, at("two")]))).toEqual(
    new Set(["one/a.txt"]),
  );
  // A relative path is tried below each root in turn: b.txt is missing in `one` and then found in
  // `two`.
  const read = (path: string) =>
    executeWorkspaceTool("workspace_read_file", { path }, [at("one"), at("two")]);
  expect(await read("b.txt")).toMatchObject({ ok: true, path: at("two/b.txt"), text: "todo" });
  expect(await read(at("one/sibling/b.txt"))).toMatchObject({ path: at("two/b.txt") });
  // The first three lead outside the roots, the empty path is turned down at once, and `sibling`
  // resolves to a granted folder, which is no file. One error for all of them doesn't tell which
  // it was.
  for (const path of [
    "out.txt",
    at("one/out/secret.txt"),
    "../outside/secret.txt",
    "",
    "sibling",
  ]) {
    const error = "file is outside Project Scope or unavailable";
    expect(await read(path)).toEqual({ ok: false, error });
  }
});

test("a root can be a single file, beside which nothing is seen", async () => {
  const folder = tree({ "notes/own.md": "todo", "notes/other.md": "todo", "app/a.txt": "" });
  const at = (name: string) => join(folder, name);
  const roots = [at("app"), at("notes/own.md")];
  // For a root that is a file, globs judge the path from its parent folder, here just "own.md".
  for (const args of [{ query: "todo" }, { query: "todo", file_glob: "*.md" }]) {
    expect(await found(folder, "workspace_search", args, roots)).toEqual(["notes/own.md:1"]);
  }
  expect(await found(folder, "workspace_find_files", { query: "notes" }, roots)).toEqual([
    "notes/own.md",
  ]);
  // Naming from `notes` lets "own.md" resolve, but the real path must still lie within a root, so
  // other.md is refused.
  const read = async (path: string) =>
    (await executeWorkspaceTool("workspace_read_file", { path }, roots, [at("notes")])).ok;
  expect([await read(at("notes/own.md")), await read("own.md")]).toEqual([true, true]);
  expect([await read(at("notes/other.md")), await read("other.md")]).toEqual([false, false]);
});

test("a folder that is closed itself stands for the roots within it", async () => {
  const folder = tree({
    "shared/notes/app/1.md": "todo",
    "shared/notes/bank/1.md": "todo",
    "shared/own.md": "todo",
    "app/notes/2.md": "todo",
  });
  const at = (name: string) => join(folder, name);
  const roots = [at("app"), at("shared/notes/app"), at("shared/own.md")];
  // `shared` is only a folder to name from. As a scope it selects the two roots inside it, while
  // bank stays unseen because no root covers it.
  const look = (tool: string, args: object) => found(folder, tool, args, roots, [at("shared")]);
  expect(await look("workspace_find_files", { query: ".md", scope: at("shared") })).toEqual([
    "shared/notes/app/1.md",
    "shared/own.md",
  ]);
  // The filter sees "notes/app/1.md", counted from `shared`; from its own root it would be "1.md"
  // and fail. The file below `app` is judged as "notes/2.md".
  expect(await look("workspace_search", { query: "todo", path_filter: "notes/" })).toEqual([
    "app/notes/2.md:1",
    "shared/notes/app/1.md:1",
  ]);
});

// A final line feed leaves one more, empty line, hence `lineEnd` 3 for two lines of text. Starting
// at 9 behind the end takes nothing, so `lineEnd` is 9 + 0 - 1 = 8. Each line costs its UTF-8
// bytes plus one: 1001 for the accented line and 23 for the next make exactly 1024, so both are
// taken and the answer still counts as truncated. A `max_bytes` of 1 is raised to 1024.
test.each<[string, string | Buffer, object, object]>([
  ["whole", "one\r\ntwo\r\n", {}, { text: "one\ntwo\n", lineEnd: 3, truncated: false }],
  ["when empty", "", {}, { text: "", lineStart: 1, lineEnd: 1 }],
  ["by lines", "1\n2\n3\n4", { line_start: 2, line_end: 3 }, { text: "2\n3", lineEnd: 3 }],
  ["behind its end", "1\n2", { line_start: 9 }, { text: "", lineStart: 9, lineEnd: 8 }],
  [
    "with its first line whole",
    `${"x".repeat(5000)}\n2`,
    { max_bytes: 1 },
    { text: "x".repeat(5000), truncated: true },
  ],
  [
    "up to its budget",
    `${"é".repeat(500)}\n${"x".repeat(22)}\n3`,
    { max_bytes: 1024 },
    { lineEnd: 2, truncated: true },
  ],
  [
    "not when binary",
    Buffer.from("a\0"),
    {},
    { ok: false, error: "binary files are not readable through Workspace retrieval" },
  ],
])("a file is read %s", async (_case, content, args, expected) => {
  const root = tree({ "file.txt": content });
  const whole = { path: "file.txt", ...args };
  expect(await executeWorkspaceTool("workspace_read_file", whole, [root])).toMatchObject(expected);
});

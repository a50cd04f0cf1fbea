/*
 * Checks the file search step by step: the score of a single path, the ranking of a list, the walk
 * over real folders and the parsing of a request. Only the walk touches the disk. For the ranking,
 * `hits` turns bare paths into entries of one project and the result back into paths, so that
 * expectations read as plain lists.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import {
  createQuickOpen,
  parseQuickOpenPayload,
  rankProjectFiles,
  scoreProjectFile,
} from "./quick-open";

const ROOT = "00000000-0000-4000-8000-00000000000a";

function ref(relativePath: string) {
  return { rootId: ROOT, relativePath };
}

/**
 * The order of `paths` matters, since it decides between hits that are otherwise equal.
 */
function hits(paths: string[], query: string, open: string[] = [], recent: string[] = []) {
  const files = paths.map((path) => ({ ...ref(path), rootLabel: "app" }));
  const request = { query, open: open.map(ref), recent: recent.map(ref) };
  return rankProjectFiles(files, request).map(({ relativePath }) => relativePath);
}

test.each([
  ["the name itself", "src/Menu.ts", "menu.TS", 1000],
  ["the start of the name", "src/menu.ts", "me", 800],
  ["the end of the path", "src/menu.ts", "src\\menu.ts", 700],
  ["a part of the name", "src/menu.ts", "enu", 500],
  ["a part of the path", "src/menu.ts", "rc/m", 300],
  ["letters in their order", "src/menu.ts", "smt", 100],
  ["letters in another order", "src/menu.ts", "tms", 0],
])("scores %s", (_case, path, needle, score) => {
  // `smt` is found letter by letter in `src/menu.ts`, but after the `t` of `tms` no `m` follows,
  // which leaves 0.
  expect(scoreProjectFile(path, needle)).toBe(score);
});

test("puts open files before recent ones and both before better matches", () => {
  const paths = ["a/menu.ts", "menu.ts", "other.ts", "x/menu.test.ts"];
  // Two names match in full and the shorter path wins. `x/menu.test.ts` has just the letters in
  // order, and `other.ts` lacks an `m` and drops out.
  expect(hits(paths, "menu.ts")).toEqual(["menu.ts", "a/menu.ts", "x/menu.test.ts"]);
  // `x/menu.test.ts` is open and recent at once and counts as open.
  expect(hits(paths, "menu.ts", ["x/menu.test.ts"], ["a/menu.ts", "x/menu.test.ts"])).toEqual([
    "x/menu.test.ts",
    "a/menu.ts",
    "menu.ts",
  ]);
});

test("with less than two letters lists open, recent and then all files, each once", () => {
  const paths = Array.from({ length: 60 }, (_, at) => `file-${at}.ts`);
  // Trimmed, the query is one letter, so nothing is searched. `gone.ts` is not among the files and
  // is dropped.
  const listed = hits(paths, " f ", ["file-50.ts", "gone.ts"], ["file-3.ts", "file-50.ts"]);
  expect(listed).toHaveLength(40);
  expect(listed.slice(0, 6)).toEqual([
    "file-50.ts",
    "file-3.ts",
    "file-0.ts",
    "file-1.ts",
    "file-2.ts",
    "file-4.ts",
  ]);
});

test("lists the files of all projects, without links, built files and odd names", async () => {
  const folder = temporaryFolder();
  const [app, lib] = ["app", "lib"].map((name) => join(folder, name)) as [string, string];
  // `Node_Modules` is expected in the result and `node_modules` is not, as tool folders are
  // matched with their letter case.
  for (const file of [
    "app/b.ts",
    "app/src/A.ts",
    "app/node_modules/x.js",
    "app/Node_Modules/y.js",
    "app/a..b.ts",
    "lib/c.ts",
  ]) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    writeFileSync(join(folder, file), "");
  }
  symlinkSync(lib, join(app, "linked"));
  symlinkSync(join(lib, "c.ts"), join(app, "linked.ts"));
  // `lib` is hidden and still searched. The third folder does not exist and must not spoil the
  // result for the others.
  const projects = [app, lib, join(folder, "gone")].map((path, at) => ({
    id: ROOT.replace(/.$/, String(at)),
    path,
    visible: at === 0,
  }));
  const { quickOpenFiles } = createQuickOpen(async () => projects);

  const { hits: listed } = await quickOpenFiles({ query: "", open: [], recent: [] });
  // Sorted by path across the projects, so a file of `lib` stands between those of `app`.
  expect(listed.map((file) => `${file.rootLabel}: ${file.relativePath}`)).toEqual([
    "app: b.ts",
    "lib: c.ts",
    "app: Node_Modules/y.js",
    "app: src/A.ts",
  ]);
});

test.each([
  ["no list of open files", { query: "", recent: [] }],
  ["a query with NUL", { query: "a\0", open: [], recent: [] }],
  ["a path that leaves its root", { query: "", open: [ref("../a")], recent: [] }],
  ["a Windows path to the root", { query: "", open: [], recent: [ref("\\a")] }],
  ["a root that is none", { query: "", open: [{ rootId: "plan", relativePath: "a" }], recent: [] }],
])("refuses %s", (_case, payload) => {
  expect(() => parseQuickOpenPayload(payload)).toThrow("Rejected quick open request");
});

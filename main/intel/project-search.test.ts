/*
 * Runs the project search on real folders, with ripgrep and with the walker that stands in for it,
 * and expects the same answers from both. `makeFiles` writes a project, `searcher` turns folders
 * into a search that sends its requests through the payload parser first, and `places` boils hits
 * down to sorted `path:line` texts. Further tests hold ripgrep's own output against ours, put odd
 * names and huge lines in its way, and check what the parser refuses.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import type { SearchHit, SearchRequest } from "../../common/search";
import { folderSearchGlob } from "../../page/git/search-texts";
import { temporaryFolder } from "../../test/temporary-folder";
import { createProjectSearch } from "./project-search";
import { parseSearchPayload } from "./search-requests";

/**
 * One for each root by its position, so a searcher takes three roots at most.
 */
const ids = ["1", "2", "3"].map((digit) => `${digit.repeat(8)}-0000-4000-8000-000000000000`);
/**
 * With a `PATH` that leads nowhere no `rg` is found, and the search falls back to the walker.
 */
const ENGINES = [
  ["ripgrep", process.env],
  ["no ripgrep", { PATH: "/nowhere" }],
] as const;

function makeFiles(files: Record<string, string | Buffer>, root = temporaryFolder()) {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  }
  return root;
}

/**
 * Searches are asked from the first root; the others are searched along with it unless they are
 * hidden.
 */
function searcher(roots: string[], env: NodeJS.ProcessEnv = process.env, hidden: string[] = []) {
  const projects = roots.map((path, at) => ({
    id: ids[at] ?? "",
    path,
    visible: !hidden.includes(path),
  }));
  const search = createProjectSearch({ loadProjects: async () => projects, env });
  // Not async: a request that the parser refuses throws at once instead of rejecting.
  return (query: string, more: Partial<SearchRequest> = {}, signal = AbortSignal.timeout(60_000)) =>
    search(
      parseSearchPayload({
        projectId: ids[0],
        query,
        regex: false,
        matchCase: false,
        wholeWord: false,
        include: null,
        exclude: null,
        ...more,
      }),
      signal,
    );
}

/**
 * Sorted, so a test that compares places says nothing about the order of the hits.
 */
const places = (hits: readonly SearchHit[]) =>
  hits.map(({ path, line }) => `${path}:${line}`).sort();

test.each(ENGINES)("%s: finds lines by text, word and expression", async (_engine, env) => {
  const root = makeFiles({
    "a.txt": "the id\r\nid-x\nid_x\nID\n",
    "pages/[id]/b.ts": `const id = 1;${" ".repeat(2000)}end`,
    "src/node_modules/c.ts": "id",
    "src/Build/c.ts": "id",
    "binary.dat": Buffer.from("id\0"),
    "large.txt": `id\n${"x".repeat(2 * 1024 * 1024)}`,
  });
  symlinkSync(join(root, "a.txt"), join(root, "link.txt"));
  const search = searcher([root], env);
  const find = async (...request: Parameters<typeof search>) =>
    places((await search(...request)).hits);
  const inPage = "pages/[id]/b.ts:1";

  // Five files are passed over: two in folders of tools, one with a NUL byte, one of more than 2
  // MiB and the link.
  expect(await find("id")).toEqual(["a.txt:1", "a.txt:2", "a.txt:3", "a.txt:4", inPage]);
  // `_` belongs to a word and `-` doesn't, so `id_x` drops out and `id-x` stays; `ID` fails on its
  // case.
  expect(await find("id", { wholeWord: true, matchCase: true })).toEqual([
    "a.txt:1",
    "a.txt:2",
    inPage,
  ]);
  expect(await find("^i.[_-]x$", { regex: true })).toEqual(["a.txt:2", "a.txt:3"]);
  expect(await find("i.", { regex: true, wholeWord: true, matchCase: true })).toHaveLength(3);
  // Without `regex` the dot is a plain dot; as an expression this would find `id-x`.
  expect(await find("i.-")).toEqual([]);
  expect(await find("id", { include: "*.ts" })).toEqual([inPage]);
  expect(await find("id", { exclude: "*.ts" })).toHaveLength(4);
  // In a glob `[id]` stands for one letter, `i` or `d`, so the folder is found only if its
  // brackets are taken literally.
  expect(await find("id", { include: folderSearchGlob("pages/[id]", true) })).toEqual([inPage]);
  expect(await find("id", { include: folderSearchGlob("pages/[id]/b.ts", false) })).toHaveLength(1);
  await expect(search("(", { regex: true })).rejects.toThrow("Search failed");
  const { hits } = await search("const id");
  // 13 characters and 987 spaces make 1000, where the text is cut before `end`.
  expect(hits[0]?.text).toBe(`const id = 1;${" ".repeat(987)}`);
  // The line ends in `\r\n`, and the `\r` must not show up in the text.
  expect((await search("the id")).hits[0]?.text).toBe("the id");
});

test.each(ENGINES)(
  "%s: answers in the same order each time, and where the word stands",
  async (_engine, env) => {
    // The forty files `0` to `39` give ripgrep enough work to come to them in varying order.
    const names = ["b/a.txt", "a.txt", "C.txt", "b.txt", ...Array(40).keys()].map(String);
    const text = "no\n  an Id, and id\nid\n";
    const first = makeFiles(Object.fromEntries(names.map((name) => [name, text])));
    const search = searcher([first, makeFiles({ "a.txt": text })], env);
    const { hits } = await search("ID", { wholeWord: true });
    const found = hits.map(({ projectId, path, line }) => `${projectId} ${path}:${line}`);
    expect(found.slice(0, 2)).toEqual([`${ids[0]} 0:2`, `${ids[0]} 0:3`]);
    // `C.txt` behind `b/a.txt` shows that capitals don't sort first, and the second project
    // follows although its `a.txt` would come earlier by name.
    expect(found.slice(-6)).toEqual([
      `${ids[0]} b/a.txt:2`,
      `${ids[0]} b/a.txt:3`,
      `${ids[0]} C.txt:2`,
      `${ids[0]} C.txt:3`,
      `${ids[1]} a.txt:2`,
      `${ids[1]} a.txt:3`,
    ]);
    // Two spaces, `an` and a space stand before `Id`, so it covers 5 to 7; the later `id` of that
    // line isn't told.
    expect(hits[0]?.match).toEqual({ start: 5, end: 7 });
    const { hits: byPattern } = await search("a.d", { regex: true });
    expect(byPattern[0]?.match).toEqual({ start: 9, end: 12 });

    // The needle starts at character 4000, which is byte 6000. The text therefore can't begin with
    // the line, and the match has to be counted from the new beginning.
    const long = makeFiles({ "long.txt": `${"é ".repeat(2000)}needle${" x".repeat(9000)}` });
    const [hit] = (await searcher([long], env)("needle")).hits;
    expect(hit?.text).toHaveLength(1000);
    expect(hit?.text.slice(hit.match?.start, hit.match?.end)).toBe("needle");
  },
);

test.each(ENGINES)("%s: stops behind 500 hits in all projects together", async (_engine, env) => {
  const first = makeFiles({ "a.txt": "x\n".repeat(300) });
  const second = makeFiles({ "b.txt": "x\n".repeat(200) });
  const search = searcher([first, second, "/gone"], env);
  // 300 and 200 hits fill the limit exactly, which is not yet truncated. `/gone` doesn't exist,
  // but the search wasn't asked from there, so it is left out silently.
  expect(await search("x")).toMatchObject({ truncated: false, hits: { length: 500 } });
  makeFiles({ "c.txt": "x" }, second);
  // The 501st hit isn't told, but it sets `truncated`.
  expect(await search("x")).toMatchObject({ truncated: true, hits: { length: 500 } });
  // A hidden project can't be asked from, even though the visible one beside it has hits.
  await expect(searcher([first, second], env, [first])("x")).rejects.toThrow("Unknown project");
});

test("equals plain ripgrep beside large folders of tools and minified files", async () => {
  // 15 characters repeated 60,000 times: 900,000 characters and about 1 MB, so the file stays
  // below the 2 MiB at which files are passed over.
  const line = `${'"é\\" needle ü",'.repeat(60_000)}\n`;
  const root = makeFiles({
    "dist/app.js": "needle\n".repeat(50_000),
    ".gitignore": "ignored\n",
    "ignored/a.txt": "needle",
    ".hidden/a.txt": "needle",
  });
  // Ripgrep heeds a `.gitignore` only inside a repository; without this folder it would list
  // `ignored/a.txt`.
  mkdirSync(join(root, ".git"));
  // Each package adds two hits in `src` and two in `web`, 160 together. That stays below the limit
  // of 500, which the folders of tools would break at once.
  for (let index = 0; index < 40; index += 1) {
    makeFiles(
      {
        [`packages/p${index}/node_modules/x/index.js`]: "needle\n".repeat(5000),
        [`packages/p${index}/src/a.ts`]: "one\nneedle\nthree needle\n",
        [`packages/p${index}/web/app.min.js`]: `first\n${line}last needle`,
      },
      root,
    );
  }
  const args = [
    "--no-heading",
    "-n",
    "-o",
    "-m",
    "99",
    "^.{0,20}.*?needle",
    "-g",
    "!**/node_modules/**",
  ];
  // `-o` with the lazy expression prints a line up to its first needle, not all of its 900,000
  // characters.
  const plain = execFileSync("rg", ["--no-config", ...args, "-g", "!dist", "."], {
    cwd: root,
    encoding: "utf8",
    maxBuffer: 2 ** 30,
  });
  // Turns `./packages/p0/src/a.ts:2:needle` into `packages/p0/src/a.ts:2`, the form that `places`
  // gives.
  const expected = plain
    .trim()
    .split("\n")
    .map((hit) => /^\.\/(.*?:\d+):/.exec(hit)?.[1] ?? hit);
  const { hits, truncated } = await searcher([root])("needle");
  expect(truncated).toBe(false);
  expect(places(hits)).toEqual([...new Set(expected)].sort());
  const long = hits.find(({ text }) => text.length === 1000);
  expect(long?.text).toBe(line.slice(0, 1000));
});

test("finds a long line of backslashes, wherever its record is cut", async () => {
  const table = "\\u0300".repeat(5000);
  // Names of one to eight letters shift the line by a byte each, so a cut at a fixed size meets
  // the repeated sequence at different points.
  const paths = Array.from({ length: 8 }, (_none, shift) => `${"x".repeat(shift + 1)}.min.js`);
  const root = makeFiles(Object.fromEntries(paths.map((path) => [path, `needle${table}`])));
  const { hits } = await searcher([root])("needle");
  expect(places(hits)).toEqual(paths.map((path) => `${path}:1`).sort());
});

test("ripgrep prints little of minified files, however often they match", async () => {
  // Every letter is a match, and the file stays just below 2 MiB, so it is searched.
  const minified = `${"a".repeat(2_000_000)}\n`;
  const root = makeFiles({ "one.min.js": minified, "two.min.js": minified, "a.txt": "a" });
  const tools = makeFiles({});
  // The full path is needed: the script below is called `rg` too and comes first in `PATH`, so by
  // name it would start itself.
  const ripgrep = execFileSync("sh", ["-c", "command -v rg"], { encoding: "utf8" }).trim();
  // Hands the arguments on and keeps a copy of what was printed in `rg.printed` beside the script.
  const script = `#!/bin/sh\n"${ripgrep}" "$@" | tee "$0.printed"\n`;
  writeFileSync(join(tools, "rg"), script, { mode: 0o755 });
  const search = searcher([root], { PATH: `${tools}:${process.env.PATH}` });
  expect(places((await search("a")).hits)).toEqual(["a.txt:1", "one.min.js:1", "two.min.js:1"]);
  // The two minified lines alone hold 4 MB.
  expect(statSync(join(tools, "rg.printed")).size).toBeLessThan(20_000);
});

test("reads ripgrep's notices and odd names apart from the hits", async () => {
  // The NUL byte comes 200,000 bytes after the needle, so ripgrep has its hit before it can tell
  // that the file is binary.
  const text = `${"x\n".repeat(100_000)}needle\n${"x\n".repeat(100_000)}`;
  // A line break or `:7:` in a name would mislead a reader that splits the output at line breaks
  // and colons.
  const names = ["a.dat", "b\nc.txt", "d:7:e.txt"];
  const root = makeFiles(Object.fromEntries(names.map((name) => [name, `${text}\0`])));
  expect(places((await searcher([root])("needle")).hits)).toEqual(
    names.map((name) => `${name}:100001`),
  );
});

test("a cancelled search says so", async () => {
  const search = searcher([makeFiles({ "a.txt": "x" })]);
  await expect(search("x", {}, AbortSignal.abort())).rejects.toThrow("Cancelled");
});

test("no expression keeps the search without ripgrep busy", async () => {
  // Backtracking could split the 5000 letters in a number of ways that doubles with each letter,
  // and the `!` makes them all fail. The answer has to come all the same.
  const root = makeFiles({ "a.txt": `${"a".repeat(5000)}!` });
  const search = searcher([root], { PATH: "/nowhere" });
  expect(await search("^(a+)+$", { regex: true })).toMatchObject({ hits: [] });
});

test.each([
  ["a further key", { path: "/" }, "Rejected search request"],
  ["another id", { projectId: "7" }, "Unknown project"],
  ["an empty query", { query: "" }, "Rejected search request"],
  ["a glob that leads out", { include: "a/../../b" }, "Rejected path"],
  ["an absolute glob", { exclude: "/etc/*" }, "Rejected path"],
])("refuses %s", (_case, change, refusal) => {
  const request = {
    projectId: ids[0],
    query: "x",
    regex: false,
    matchCase: false,
    wholeWord: false,
    include: null,
    exclude: null,
    ...change,
  };
  // The parser alone refuses these, before a project is loaded. `a/../../b` starts inside but ends
  // one folder above the root.
  expect(() => parseSearchPayload(request)).toThrow(refusal);
});

/*
 * Drives the symbol index through its public methods and, where the stored form matters, reads or
 * damages `intel.json` directly. The tests cover replacing a file's names, the size limit, one
 * store for each set of projects, and what happens with broken files and links.
 */
import { mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createWorkspaceSymbols } from "./workspace-symbols";

const rootId = "11111111-1111-4111-8111-111111111111";
const project = (path: string, id = rootId) => ({ id, path, visible: false });
const typed = (name: string) => `export class ${name} {}\n`;

/**
 * The index asks for `projects` at every call and gets this very array, so a test changes the set
 * of projects by pushing to it or popping from it.
 */
function stage() {
  const home = temporaryFolder();
  const userData = join(home, "data");
  mkdirSync(userData);
  mkdirSync(join(home, "shop"));
  mkdirSync(join(home, "lib"));
  const projects = [project(join(home, "shop"))];
  return {
    home,
    userData,
    projects,
    symbols: createWorkspaceSymbols(userData, async () => projects),
  };
}

test("a file's names replace those that it had, whatever the case of its path", async () => {
  const { symbols } = stage();
  await symbols.ingest({ rootId, relativePath: "src/Shop.ts", text: typed("Old") });
  await symbols.ingest({ rootId, relativePath: "src/other.ts", text: typed("Other") });
  // Backslashes and other capitals still mean `src/Shop.ts`, so `Old` goes. The path is then shown
  // as it was last given, with slashes.
  const view = await symbols.ingest({ rootId, relativePath: "SRC\\shop.ts", text: typed("New") });
  expect(view).toMatchObject({ symbolCount: 2, fileCount: 2, lastRebuild: null });
  expect(await symbols.query(rootId, " NE")).toEqual([
    { path: "SRC/shop.ts", name: "New", kind: "type", line: 1, container: "" },
  ]);
  // An empty query fits every name. `New` stands last because its file was taken in last.
  expect((await symbols.query(rootId, "")).map(({ name }) => name)).toEqual(["Other", "New"]);
  const file = JSON.parse(readFileSync(join(view.storePath ?? "", "intel.json"), "utf8"));
  expect(Object.keys(file)).toEqual([
    "kind",
    "not_quorle",
    "file_count",
    "symbols",
    "last_rebuild",
  ]);
  // Three texts were taken in, though they belong to two files: the stored count is not the
  // `fileCount` of the view.
  expect(file.file_count).toBe(3);
});

test("when there are too many, the oldest go and the rest can still be read", async () => {
  const { symbols } = stage();
  // Each `ü` takes two bytes in UTF-8, so a limit that counted characters would let the file grow
  // too large.
  const functions = (file: number) =>
    Array.from({ length: 400 }, (_, index) => `function f${file}_${index}_${"ü".repeat(60)}() {}`);
  for (let file = 0; file < 15; file += 1) {
    await symbols.ingest({ rootId, relativePath: `${file}.js`, text: functions(file).join("\n") });
  }
  const { storePath, symbolCount } = await symbols.status(rootId);
  // 15 files of 400 make 6,000 symbols, far fewer than the limit on their number, so here it is
  // the bytes that decide.
  expect(symbolCount).toBeGreaterThan(2000);
  expect(statSync(join(storePath ?? "", "intel.json")).size).toBeLessThanOrEqual(1_000_000);
  expect(await symbols.query(rootId, "f14_399_")).toHaveLength(1);
  expect(await symbols.query(rootId, "f0_")).toHaveLength(0);
});

test("each set of projects has names of its own, until they are cleared", async () => {
  const { home, projects, symbols } = stage();
  const first = await symbols.ingest({ rootId, relativePath: "a.ts", text: typed("Kept") });
  projects.push(project(join(home, "lib"), "2".repeat(36)));
  const second = await symbols.status(rootId);
  expect(second.symbolCount).toBe(0);
  expect(second.hash).not.toBe(first.hash);
  projects.pop();
  // With the same set as before comes the same hash, and with it the names that were stored then.
  expect(await symbols.status(rootId)).toEqual(first);
  const cleared = await symbols.rebuild();
  expect(cleared).toMatchObject({ symbolCount: 0, fileCount: 0, hash: first.hash });
  expect(await symbols.status(rootId)).toEqual(cleared);
  projects.pop();
  // Only `rebuild` fails without projects; `status` answers with an empty view.
  await expect(symbols.rebuild()).rejects.toThrow("No project roots");
  expect((await symbols.status(rootId)).hash).toBeNull();
});

test("damaged files begin anew, and no link leads out of the folder", async () => {
  const { home, userData, symbols } = stage();
  const { storePath } = await symbols.ingest({ rootId, relativePath: "a.ts", text: typed("A") });
  const file = join(storePath ?? "", "intel.json");
  const stored = JSON.parse(readFileSync(file, "utf8"));
  // One bad entry is left out and the good one after it survives, whereas text that isn't JSON
  // costs the whole list.
  writeFileSync(file, JSON.stringify({ ...stored, symbols: [{ name: 1 }, ...stored.symbols] }));
  expect((await symbols.status(rootId)).symbolCount).toBe(1);
  writeFileSync(file, "{");
  expect((await symbols.status(rootId)).symbolCount).toBe(0);

  const other = join(home, "other");
  mkdirSync(other);
  // The folder for the index is a link to `home`, which lies above `other` and not in it.
  symlinkSync(home, join(other, "workspace-intel"));
  const linked = createWorkspaceSymbols(other, async () => [project(join(home, "shop"))]);
  await expect(linked.rebuild()).rejects.toThrow("Rejected workspace store");
  expect(userData).not.toBe(other);
});

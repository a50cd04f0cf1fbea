/*
 * Checks how open folders become rows, how a query thins them out, and how listings deal with late
 * answers and forgotten folders. A record stands in for the disk, and rows are compared as
 * indented text.
 */
import { expect, test } from "vitest";
import { createTreeListings } from "./tree-listings";
import { filterRows, type TreeRow, treeRows } from "./tree-rows";

const folder = (name: string) => ({ name, directory: true });
const file = (name: string) => ({ name, directory: false });

const disk: Record<string, ReturnType<typeof file>[]> = {
  "app:": [folder("docs"), folder("src"), file("readme.md")],
  "app:docs": [file("intro.md")],
  "app:src": [folder("parts"), file("main.ts")],
  "app:src/parts": [file("Button.ts")],
};

async function openTree(...folders: string[]) {
  // A path that the record lacks is listed as empty and doesn't fail.
  const listings = createTreeListings(async (rootId, path) => disk[`${rootId}:${path}`] ?? []);
  for (const path of folders) {
    listings.setOpen("app", path, true);
    await listings.load("app", path);
  }
  return listings;
}

const roots = [
  { id: "app", name: "app" },
  { id: "gone", name: "gone", note: "Missing" },
];

/**
 * Two spaces a level, and a slash after whatever is no file, so the note "Missing" is drawn with
 * one too.
 */
const draw = (rows: readonly TreeRow[]) =>
  rows.map(({ kind, name, depth }) => `${"  ".repeat(depth)}${name}${kind === "file" ? "" : "/"}`);

test("shows what open folders hold, in order and by depth", async () => {
  const listings = await openTree("", "src", "src/parts");
  listings.setOpen("gone", "", true);
  expect(draw(treeRows(roots, listings))).toEqual([
    "app/",
    "  docs/",
    "  src/",
    "    parts/",
    "      Button.ts",
    "    main.ts",
    "  readme.md",
    "gone/",
    "  Missing/",
  ]);
  listings.setOpen("app", "src", false);
  // Nine rows less the three below src: parts, Button.ts and main.ts.
  expect(draw(treeRows(roots, listings))).toHaveLength(6);
});

test.each([
  ["BUTTON", ["app/", "  src/", "    parts/", "      Button.ts"]],
  [" .md ", ["app/", "  readme.md"]],
  ["a", ["app/", "  src/", "    parts/", "    main.ts", "  readme.md"]],
  ["gone", ["gone/", "  Missing/"]],
  ["missing", []],
])("keeps what holds %j and the folders above it", async (query, expected) => {
  const listings = await openTree("", "src", "src/parts");
  listings.setOpen("gone", "", true);
  // The query is trimmed and its case ignored. A match keeps the folders above it but not its
  // siblings, and a note shows with its root without being found itself.
  expect(draw(filterRows(treeRows(roots, listings), query))).toEqual(expected);
});

test("the newest answer counts, and none for a folder that was forgotten", async () => {
  const answers: ((entries: ReturnType<typeof file>[]) => void)[] = [];
  // Each call leaves its resolver in answers, in the order of the loads, so the test decides which
  // answer comes first.
  const listings = createTreeListings(() => new Promise((resolve) => answers.push(resolve)));
  const loads = [listings.load("app", ""), listings.load("app", ""), listings.load("app", "src")];
  listings.forget("app", "src");
  answers[1]?.([file("new")]);
  // The first request comes in last and is dropped, because the second has taken its place as the
  // newest.
  answers[0]?.([file("old")]);
  answers[2]?.([file("late")]);
  await Promise.all(loads);
  expect(listings.get("app", "")).toEqual([file("new")]);
  expect(listings.get("app", "src")).toBeUndefined();
});

test("forgets a folder with all below it, and no folder that is only named alike", async () => {
  const listings = await openTree("", "src", "src/parts", "src2");
  listings.forget("app", "src");
  // What lies below src is found by "src/", which src2 doesn't begin with.
  expect(listings.openFolders().map(({ relativePath }) => relativePath)).toEqual(["", "src2"]);
  listings.forget("app", "");
  expect(listings.openFolders()).toEqual([]);
});

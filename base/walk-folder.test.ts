/*
 * Walks small trees on the real disk and checks which files `walkFolder` shows, in what order, and
 * whether it reports a whole walk. A shared helper collects the relative paths under default
 * options, which a test can replace one by one.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { type WalkOptions, walkFolder } from "./walk-folder";

function makeTree() {
  const root = temporaryFolder();
  for (const file of ["a/deep/one.txt", "b/two.txt", "skipped/three.txt", "four.txt"]) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), "");
  }
  // Both links are passed over unless a case sets `follows`. The broken one yields nothing even
  // then, as its real path can't be resolved.
  symlinkSync(join(root, "b"), join(root, "link"));
  symlinkSync(join(root, "gone"), join(root, "broken"));
  return root;
}

async function walked(root: string, options: Partial<WalkOptions> = {}) {
  const files: string[] = [];
  const whole = await walkFolder(root, {
    enters: ({ name }) => name !== "skipped",
    // `push` returns the new length, never false, so collecting can't end the walk.
    visit: ({ relativePath }) => files.push(relativePath),
    sort: (one, other) => (one < other ? -1 : 1),
    ...options,
  });
  return { files, whole };
}

test.each<[string, Partial<WalkOptions>, string[]]>([
  ["folders where they are met", {}, ["a/deep/one.txt", "b/two.txt", "four.txt"]],
  ["folders last", { foldersLast: true }, ["four.txt", "b/two.txt", "a/deep/one.txt"]],
  ["to a depth", { maxDepth: 1 }, ["b/two.txt", "four.txt"]],
  [
    "links too",
    { follows: () => true },
    ["a/deep/one.txt", "b/two.txt", "four.txt", "link/two.txt"],
  ],
])("walks %s", async (_case, options, files) => {
  expect(await walked(makeTree(), options)).toEqual({ files, whole: true });
});

test("ends where it is told to, however deep it is", async () => {
  const root = makeTree();
  expect(await walked(root, { visit: () => false })).toMatchObject({ whole: false });
  let entries = 0;
  // Sorted, the entries come as a, deep, one.txt, b, two.txt. The fifth makes `onEntry` false
  // before it is examined, so only one.txt was shown.
  const { files, whole } = await walked(root, { onEntry: () => ++entries < 5 });
  expect({ files, whole }).toEqual({ files: ["a/deep/one.txt"], whole: false });
});

test("a folder that is gone holds nothing", async () => {
  expect(await walked("/no/such/folder")).toEqual({ files: [], whole: true });
});

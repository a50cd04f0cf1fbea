/*
 * Checks on real files that a failed common change is undone even when the first attempt to do so
 * fails. A folder in the place of a `.tmp` file makes writing that one file impossible, and
 * removing it stands for the disk having room again. A newly opened common change plays the next
 * start of the application, as it knows only what the undo file says.
 */
import { existsSync, mkdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createCommonChange } from "./change-together";

test("what can't be put back at once is put back later", async () => {
  const folder = temporaryFolder();
  const files = { one: join(folder, "one"), two: join(folder, "two") };
  for (const path of Object.values(files)) writeFileSync(path, "old");
  const open = () => createCommonChange(folder, ["one", "two"], "undo");
  const common = open();
  const failing = common.change(async () => {
    for (const path of Object.values(files)) writeFileSync(path, "new");
    // Nothing can be written there, as on a full disk.
    mkdirSync(`${files.two}.tmp`);
    throw new Error("Full");
  });
  await expect(failing).rejects.toThrow("Full");
  const read = () => Object.values(files).map((path) => readFileSync(path, "utf8"));
  // "one" was put back, while "two" failed on its blocked `.tmp`: one failure doesn't stop the
  // others.
  expect(read()).toEqual(["old", "new"]);
  // A new change first retries the undo, which fails again, so its task never runs.
  await expect(common.change(async () => undefined)).rejects.toThrow("still to be undone");

  rmdirSync(`${files.two}.tmp`);
  open().undoHalfDone();
  expect(read()).toEqual(["old", "old"]);
  expect(existsSync(join(folder, "undo"))).toBe(false);
});

test("what a start can't put back is put back later, and undoes nothing that changed since", async () => {
  const folder = temporaryFolder();
  const [one, two] = [join(folder, "one"), join(folder, "two")];
  for (const path of [one, two]) writeFileSync(path, "half done");
  // What an interrupted change leaves behind: both files half done and the undo file still there.
  writeFileSync(join(folder, "undo"), JSON.stringify({ one: "old", two: "old" }));
  mkdirSync(`${two}.tmp`);
  const open = () => createCommonChange(folder, ["one", "two"], "undo");
  const common = open();
  common.undoHalfDone();
  expect(readFileSync(one, "utf8")).toBe("old");
  // "one" has left the record by now, so the retry must not overwrite this.
  writeFileSync(one, "new");

  rmdirSync(`${two}.tmp`);
  // Finishes the undo of "two" before its own empty task, and then removes the undo file, so the
  // next start finds nothing to take back.
  await common.change(async () => undefined);
  open().undoHalfDone();
  expect([one, two].map((path) => readFileSync(path, "utf8"))).toEqual(["new", "old"]);
});

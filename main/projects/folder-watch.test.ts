/*
 * Runs the folder watch on real folders, with real git and real timers. Most tests start with
 * watchApp, which collects events as "kind path" in two lists, one for changes that a page made
 * and one for all others. Events arrive after a delay, so tests poll for them, and they clear the
 * list between steps lest an old event satisfy a new expectation. That something is not reported
 * can't be polled for; such tests wait for a later event first.
 */
import { execFileSync } from "node:child_process";
import {
  appendFileSync,
  lstatSync,
  mkdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { gitProject } from "../../test/git-project";
import { temporaryFolder } from "../../test/temporary-folder";
import { createGrantFsWatch } from "./folder-watch";

/** Watches the folder "app" and hands out what is reported about it, newest last. */
async function watchApp(prepare: (app: string) => void = () => undefined, rootCheckMs = 50) {
  const base = temporaryFolder();
  const app = join(base, "app");
  mkdirSync(app);
  prepare(app);
  const reported: string[] = [];
  const own: string[] = [];
  const watch = createGrantFsWatch({
    loadRoots: async () => ({ projects: [{ id: "app", path: app }], knowledge: [] }),
    onChanges(changes) {
      for (const { path, kind, madeBy } of changes) {
        // Cuts off the folder and the slash after it. A change of the folder itself therefore
        // reads "rename " with nothing behind it.
        (madeBy === undefined ? reported : own).push(`${kind} ${path.slice(app.length + 1)}`);
      }
    },
    onRoot: (_path, kind) => void reported.push(kind),
    debounceMs: 50,
    rootCheckMs,
  });
  onTestFinished(() => watch.dispose());
  await watch.sync();
  // Neither the order nor further events matter, as one action may be reported in several pieces.
  const sees = (...events: string[]) =>
    expect.poll(() => reported).toEqual(expect.arrayContaining(events));
  // The folders below are watched a moment later.
  mkdirSync(join(app, "ready/deep"), { recursive: true });
  // Waiting for the nested folder shows that the watch is running, and keeps these events out of
  // the test's own.
  await sees("rename ready/deep");
  // Empties the array in place, since the callbacks and the poll hold on to this very one.
  const clear = () => reported.splice(0);
  clear();
  return { base, app, watch, reported, own, sees, clear };
}

test("goes on reporting a file that was replaced by a rename", async () => {
  const { app, sees, clear } = await watchApp((folder) => writeFileSync(join(folder, "a"), ""));
  writeFileSync(join(app, "a.new"), "1");
  // Another file now stands at the old path. A watch bound to the replaced file would miss the
  // append below.
  renameSync(join(app, "a.new"), join(app, "a"));
  await sees("rename a", "remove a.new");
  clear();
  appendFileSync(join(app, "a"), "2");
  await sees("change a");
  rmSync(join(app, "a"));
  await sees("remove a");
});

test("follows folders that come with folders inside, and folders that are moved", async () => {
  const { base, app, sees, clear } = await watchApp();
  mkdirSync(join(app, "one/two/three"), { recursive: true });
  // Written at once, possibly before the new folders are watched, so their content has to be
  // looked for as well.
  writeFileSync(join(app, "one/two/three/file"), "");
  mkdirSync(join(base, "elsewhere/inner"), { recursive: true });
  writeFileSync(join(base, "elsewhere/inner/file"), "");
  renameSync(join(base, "elsewhere"), join(app, "moved-in"));
  await sees("rename one", "rename one/two/three/file", "rename moved-in/inner/file");
  renameSync(join(app, "one/two"), join(app, "2"));
  await sees("remove one/two", "rename 2/three/file");
  clear();
  // Shows that the nested folders are watched under their new paths, and not just listed once.
  appendFileSync(join(app, "2/three/file"), "x");
  appendFileSync(join(app, "moved-in/inner/file"), "x");
  await sees("change 2/three/file", "change moved-in/inner/file");
});

test("reports every file of a checkout", async () => {
  // Spreads 2000 files over 20 folders, 100 in each: index 21 becomes "src/1/file21.txt".
  const names = Array.from({ length: 2000 }, (_, index) => `src/${index % 20}/file${index}.txt`);
  const commit = (branch: string) =>
    `commit refs/heads/${branch}\ncommitter A <a@b.c> 0 +0000\ndata 0\n`;
  // The length has to be in bytes, which equals the number of characters as the names are plain
  // ASCII.
  const files = names.map((name) => `M 644 inline ${name}\ndata ${name.length}\n${name}\n`);
  const { app, reported } = await watchApp((folder) => {
    // The files follow the second commit and belong to it alone, so "main" stays empty. The import
    // fills the repository but not the folder: the files first appear with the switch.
    const input = [commit("main"), commit("full"), ...files].join("");
    execFileSync("git", ["init", "-q", "-b", "main"], { cwd: folder });
    execFileSync("git", ["fast-import", "--quiet"], { cwd: folder, input });
  });
  // Answers the names still missing, so that a failure shows which ones were not reported.
  const untold = (kind: string) => {
    const told = new Set(reported);
    return names.filter((name) => !told.has(`${kind} ${name}`));
  };
  execFileSync("git", ["switch", "full"], { cwd: app, stdio: "ignore" });
  await expect.poll(() => untold("rename")).toEqual([]);
  reported.splice(0);
  execFileSync("git", ["switch", "main"], { cwd: app, stdio: "ignore" });
  await expect.poll(() => untold("remove")).toEqual([]);
});

test("tells what git does to a linked worktree, whose index lies outside of the folder", async () => {
  const project = gitProject();
  project.commit({ "a.txt": "a" });
  const { app, sees } = await watchApp((folder) => {
    project.git("worktree", "add", "-q", folder);
    // Written before the watch starts. The only later change is to the index, and the event for
    // ".git" has to come from there.
    writeFileSync(join(folder, "b.txt"), "b");
  });
  project.git("-C", app, "add", "b.txt");
  await sees("change .git");
});

test("tells a slow window of a burst piece by piece", async () => {
  const folder = temporaryFolder();
  const seen = new Set<string>();
  let [atOnce, most] = [0, 0];
  const watch = createGrantFsWatch({
    loadRoots: async () => ({ projects: [{ id: "app", path: folder }], knowledge: [] }),
    async onChanges(changes) {
      // Counts the calls that are under way. A second one that started during the wait would raise
      // the highest count to 2.
      atOnce += 1;
      most = Math.max(most, atOnce);
      await wait(50);
      atOnce -= 1;
      for (const { path } of changes) seen.add(path);
    },
    onRoot: () => undefined,
    debounceMs: 50,
  });
  onTestFinished(() => watch.dispose());
  await watch.sync();
  for (let index = 0; index < 3000; index += 1) writeFileSync(join(folder, `file${index}`), "");
  await expect.poll(() => seen.size).toBe(3000);
  expect(most).toBe(1);
});

test("tells when the folder itself is gone and when it is back", async () => {
  const { base, app, sees, clear } = await watchApp();
  renameSync(app, join(base, "away"));
  await sees("root-missing");
  // Changes the folder while it is away from its path, where the watch is not meant to look.
  writeFileSync(join(base, "away/new"), "");
  renameSync(join(base, "away"), app);
  await sees("root-restored", "rename ");
  clear();
  // The old watch was closed when the folder changed, so this needs a new one on the restored
  // folder.
  appendFileSync(join(app, "new"), "x");
  await sees("change new");
});

test("tells that the folder is back, also when it was gone between two looks", async () => {
  // With a minute between looks, the regular check plays no part: the removal itself has to tell
  // that the folder is gone.
  const { base, app, watch, sees } = await watchApp(undefined, 60_000);
  renameSync(app, join(base, "away"));
  await sees("root-missing");
  renameSync(join(base, "away"), app);
  // The folder that came back is the same one, with the same identity. It counts as restored only
  // because the reported removal had marked it as missing.
  await watch.sync();
  await sees("root-restored", "rename ");
});

test("names the page whose own change it was, unless somebody changed the file since", async () => {
  const { app, watch, own, sees } = await watchApp();
  const maker = { pageId: 7, rootId: "app" };
  writeFileSync(join(app, "mine"), "");
  await watch.noteOwnChange(join(app, "mine"), maker);
  writeFileSync(join(app, "formatted"), "");
  // The state that the page's change left behind. The next write makes the file 18 bytes long
  // instead of 0, so the change is no longer the page's own.
  const left = lstatSync(join(app, "formatted"), { bigint: true });
  writeFileSync(join(app, "formatted"), "by another program");
  await watch.noteOwnChange(join(app, "formatted"), maker, left);
  await sees("rename formatted");
  expect(own).toEqual(["rename mine"]);
});

test("does not wait for a program that never stops writing", async () => {
  const { app, sees } = await watchApp();
  // Writes every 10 ms while the batch waits for 50. A wait that began anew with each event would
  // never end.
  const writer = setInterval(() => appendFileSync(join(app, "log"), "x"), 10);
  onTestFinished(() => clearInterval(writer));
  await sees("rename log");
});

test("reports in time when the system's clock is set back", async () => {
  const { app, sees } = await watchApp();
  let hour = 24;
  // Each call answers an hour less than the one before: 23, 22 and so on. Time measured with this
  // clock would run backwards.
  const clock = vi.spyOn(Date, "now").mockImplementation(() => --hour * 3_600_000);
  onTestFinished(() => clock.mockRestore());
  writeFileSync(join(app, "file"), "");
  await sees("rename file");
});

test("does not follow links out of the folder", async () => {
  const { base, app, reported, sees } = await watchApp();
  mkdirSync(join(base, "outside"));
  symlinkSync("../outside", join(app, "link"));
  await sees("rename link");
  writeFileSync(join(base, "outside/file"), "");
  // Comes after the file outside, so once it is reported an event for that file should have shown
  // up too.
  writeFileSync(join(app, "last"), "");
  await sees("rename last");
  expect(reported.filter((event) => event.includes("file"))).toEqual([]);
});

/*
 * Runs the walks over a project's folders against a disk that never answers, and expects each to
 * list the other folders' files all the same. The asynchronous file functions are replaced by ones
 * that hang below one folder, while the synchronous ones stay real and build the tree. The setup
 * first lets the probe find that folder overdue; the walks depend on this having happened. Each
 * case then brings its result into the same form, paths relative to the root.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { silentFoldersBelow } from "../base/folder-probe";
import { liveValue } from "../test/made-up-secrets";
import { temporaryFolder } from "../test/temporary-folder";
import { projectFiles } from "./agent/composer/composer-completions";
import { scanProject } from "./agent/documents/project-scan";
import { createMemoryDocumentScan } from "./memory/documents/document-scan";
import { createQuickOpen } from "./projects/quick-open";
import { watchTree } from "./projects/tree-watch";
import { scanFolder } from "./security/folder-scan";
import { createSafeguardScopeHost } from "./security/safeguard-scope";

/** Where a disk is mounted that never answers. */
const disk = vi.hoisted(() => ({ path: "" }));

vi.mock("node:fs/promises", async (original) => {
  const real = await original<Record<string, unknown>>();
  const waitsForDisk =
    (operation: (...all: unknown[]) => unknown) =>
    (path: unknown, ...others: unknown[]) => {
      // The fifth field is the mount point, so the silent folder shows up as a mount of its own.
      if (path === "/proc/self/mountinfo") return Promise.resolve(`1 0 0:1 / ${disk.path} rw`);
      // The slashes at the end keep a sibling such as "silent2" out and let the folder itself
      // match. Without the check for an empty path, every absolute path would match before the
      // setup has chosen one.
      const isThere = disk.path !== "" && `${path}/`.startsWith(`${disk.path}/`);
      // A promise that never settles: whoever awaits it without a time limit hangs.
      return isThere ? new Promise(() => undefined) : operation(path, ...others);
    };
  const { lstat, readdir, readFile, realpath, stat, statfs } = real;
  const guarded = Object.entries({ lstat, readdir, readFile, realpath, stat, statfs });
  return {
    ...real,
    ...Object.fromEntries(guarded.map(([name, own]) => [name, waitsForDisk(own as never)])),
  };
});

const above = temporaryFolder(afterAll);
/** Named like a folder of project memory. */
const root = join(above, "handoff");

beforeAll(async () => {
  mkdirSync(root);
  // The replaced functions read this at each call, so setting it now is early enough.
  disk.path = join(root, "silent");
  // On either side of it, whatever the order in which they are listed.
  for (const name of ["a", "b", "c", "silent", "x", "y", "z"]) {
    mkdirSync(join(root, name));
    // The line gives the search for credentials something to find in every folder, the silent one
    // included.
    writeFileSync(join(root, name, "file.txt"), `API_KEY=${liveValue}`);
  }
  // Once a disk is known to be overdue, nobody waits for it any more.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // Started under the fake clock, so that its time limit passes without a real wait.
  const silent = silentFoldersBelow(root);
  await vi.advanceTimersByTimeAsync(3000);
  vi.useRealTimers();
  expect(await silent).toEqual(new Set([disk.path]));
});

const files = ["a", "b", "c", "x", "y", "z"].map((name) => `${name}/file.txt`);

test.each<[string, () => Promise<string[]>]>([
  [
    "the list of files to go to",
    async () => {
      const roots = [{ id: "1", path: root, visible: true }];
      const { hits } = await createQuickOpen(async () => roots).quickOpenFiles({
        query: "",
        open: [],
        recent: [],
      });
      return hits.map(({ relativePath }) => relativePath);
    },
  ],
  ["the files that a message can name", () => projectFiles(root)],
  [
    "an agent's overview",
    async () => {
      const { mapMarkdown } = await scanProject(root);
      // Takes the name from the first column of each table row and adds the file, to match the
      // form of the other cases.
      return [...mapMarkdown.matchAll(/^\| `(\w+)`/gm)].map(([, name]) => `${name}/file.txt`);
    },
  ],
  [
    "the search for credentials",
    async () => {
      // The findings arrive through onChange, not from the call that starts the scan, so the first
      // report settles this.
      const outcome = new Promise<string[]>((resolve) => {
        const scope = createSafeguardScopeHost({
          userDataRoot: temporaryFolder(),
          policy: async () => ({ enabled: true, patterns: [] }),
          grantedRoots: async () => [root],
          loadProjects: async () => [],
          scanFolder,
          onChange({ reports }) {
            const [report] = reports;
            if (report) resolve(report.scan.findings.map(({ path }) => path));
          },
        });
        void scope.rescanAll();
      });
      return outcome;
    },
  ],
  [
    "project memory",
    async () => {
      // Starts one level higher, so that the root is met by its name during the walk.
      const documents = await createMemoryDocumentScan()([above]);
      return documents.map(({ path }) => path.slice(root.length + 1));
    },
  ],
  [
    "the watch",
    async () => {
      const changed = new Set<string>();
      const watch = watchTree(root, (path) => void changed.add(path.slice(root.length + 1)));
      onTestFinished(watch.close);
      await expect
        .poll(() => {
          // Written anew at each poll, so a change missed before the watch was listening comes
          // again. The set counts a file once, however often it is reported.
          for (const name of files) writeFileSync(join(root, name), "");
          return changed.size;
        })
        .toBe(files.length);
      return [...changed];
    },
  ],
])("%s leaves a disk out that does not answer", async (_case, walk) => {
  // Sorted, because the walks may list in different orders. A path from the silent folder would
  // break the equality, and a walk that waits for it would run into the test's time limit.
  expect((await walk()).sort()).toEqual(files);
});

/*
 * Runs the safeguard scope host on real temporary folders, by default with the real folder scan,
 * while policy, grants and projects are made up. `write` lays out the files, `host` builds a scope
 * over them, and its `rescan` scans all roots, waits for the change events and returns the open
 * findings as `path:line`. The scope gets the very `policy` object and `roots` array that a test
 * holds, so changing them in place takes effect at the next scan. The request parsers are tested
 * last, without a host.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { liveValue } from "../../test/made-up-secrets";
import { temporaryFolder } from "../../test/temporary-folder";
import { scanFolder } from "./folder-scan";
import {
  createSafeguardScopeHost,
  parseFindingReference,
  parseRescanRequest,
} from "./safeguard-scope";

beforeEach(() => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // Vitest runs a function returned from `beforeEach` as the cleanup after each test.
  return () => warn.mockRestore();
});

const ASSIGNMENT = `API_KEY=${liveValue}`;

function write(folder: string, files: Record<string, string>) {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

function host(roots: string[], userDataRoot = temporaryFolder(), scan = scanFolder) {
  const policy = { enabled: true, patterns: ["*.sqlite"] };
  let published = 0;
  const scope = createSafeguardScopeHost({
    userDataRoot,
    policy: async () => policy,
    grantedRoots: async () => roots,
    loadProjects: async () => roots.map((path) => ({ id: path, path, visible: true })),
    scanFolder: scan,
    onChange: () => {
      published += 1;
    },
  });
  /** Scans everything and tells what is then open. */
  async function rescan() {
    const before = published;
    await scope.rescanAll();
    // `rescanAll` settles when the folders are queued, not when they are scanned. It publishes
    // once itself and every finished scan once more, so two roots take the count from 0 to 3. A
    // root that does not exist is never queued, and this poll would time out on it.
    await expect.poll(() => published).toBe(before + 1 + roots.length);
    return scope
      .state()
      .reports.flatMap(({ scan }) => scan.findings.map(({ path, line }) => `${path}:${line}`))
      .sort();
  }
  return { ...scope, policy, rescan, store: join(userDataRoot, "safeguard-scope.json") };
}

// Only one of the files with a credential may turn up. The others sit in skipped folders (`Dist`
// also despite its capital), are too large, start with a null byte, or are reached only through a
// symbolic link.
test("finds credentials in granted folders and shows where they are", async () => {
  const project = temporaryFolder();
  write(project, {
    "src/Config.env": `A=1\n${ASSIGNMENT}`,
    "node_modules/a/b.env": ASSIGNMENT,
    "Dist/c.env": ASSIGNMENT,
    "big.env": ASSIGNMENT + " ".repeat(256 * 1024),
    "picture.bin": `\0${ASSIGNMENT}`,
    __proto__x: "clean",
  });
  const elsewhere = temporaryFolder();
  write(elsewhere, { "d.env": ASSIGNMENT });
  symlinkSync(elsewhere, join(project, "link"));
  symlinkSync(join(elsewhere, "d.env"), join(project, "link.env"));

  const scope = host([project]);
  expect(await scope.rescan()).toEqual(["src/Config.env:2"]);
  expect(scope.state().notice).toEqual({ folderCount: 1, fileCount: 1, visible: true });
  expect(await scope.openFinding({ root: project, path: "src/Config.env", line: 2 })).toEqual({
    rootId: project,
    relativePath: "src/Config.env",
    line: 2,
  });

  // The store holds previews of the lines found, so the value must be masked in it and the file
  // readable by its owner alone.
  const stored = readFileSync(scope.store, "utf8");
  expect(stored).toContain("API_KEY=••••••••");
  expect(stored).not.toContain(liveValue);
  expect(statSync(scope.store).mode & 0o777).toBe(0o600);
});

// 60 files with 120 credentials each make 7200 findings. The report stays below 5100 of them, yet
// still has at least one for each file, so the count of files remains right.
test("names every file of a folder made to flood the report, and soon shows it in full again", async () => {
  const project = temporaryFolder();
  const names = Array.from({ length: 60 }, (_, number) => `${number}.env`);
  write(project, Object.fromEntries(names.map((name) => [name, `${ASSIGNMENT}\n`.repeat(120)])));
  const scope = host([project]);
  expect((await scope.rescan()).length).toBeLessThan(5100);
  expect(scope.state().notice.fileCount).toBe(60);

  // Files 0 to 29 are left, and their 3600 findings fit in full. Nothing of the earlier shortening
  // may stick in the cache.
  for (const name of names.slice(30)) rmSync(join(project, name));
  expect(await scope.rescan()).toHaveLength(30 * 120);
});

test("reads only what has changed, and everything when the patterns do", async () => {
  const project = temporaryFolder();
  const time = new Date("2026-01-01T10:00:00.500Z");
  // Gives the file the same modification time on each call. With a text of equal length too, a
  // changed file looks unchanged to the cache.
  const writeUnseen = (text: string) => {
    write(project, { "b.env": text });
    utimesSync(join(project, "b.env"), time, time);
  };
  write(project, { "a.env": ASSIGNMENT });
  writeUnseen("-".repeat(ASSIGNMENT.length));
  const scope = host([project]);
  expect(await scope.rescan()).toEqual(["a.env:1"]);

  write(project, { "a.env": `\n${ASSIGNMENT}` });
  writeUnseen(ASSIGNMENT);
  // The new line in `a.env` changes its size, so it is read again. `b.env` now holds a credential,
  // but its size and time are the same, so its old, empty result is reused.
  expect(await scope.rescan()).toEqual(["a.env:2"]);

  // The patterns are part of the policy key, so another pattern makes the cached results void and
  // `b.env` is finally read.
  scope.policy.patterns = ["*.db"];
  expect(await scope.rescan()).toEqual(["a.env:2", "b.env:1"]);
});

test("keeps the user's exceptions and shows nothing while the safeguard is off", async () => {
  const project = temporaryFolder();
  write(project, { "a.env": ASSIGNMENT, "docs/b.env": ASSIGNMENT, "c.env": ASSIGNMENT });
  const scope = host([project]);
  await scope.rescan();
  const stored = JSON.parse(readFileSync(scope.store, "utf8"));
  const [key = ""] = Object.keys(stored.folders);
  const { findings } = stored.folders[key];
  const ofA = findings.find(({ path }: { path: string }) => path === "a.env");
  // Writes the user's choices straight into the store. `B.env` must match `docs/b.env` in spite of
  // its case, and the fingerprint must cover `a.env` alone, although `c.env` has the same text.
  // That leaves `c.env` open: three findings, one remaining.
  Object.assign(stored.folders[key], { exclusions: ["B.env"], exceptions: [ofA.fingerprint] });
  writeFileSync(scope.store, JSON.stringify(stored));

  await scope.rescan();
  expect(scope.state().notice.fileCount).toBe(1);
  expect(scope.state().reports[0]?.scan).toMatchObject({ review: 3, remaining: 1 });

  scope.policy.enabled = false;
  expect(await scope.rescan()).toEqual([]);
  expect(scope.state().notice.visible).toBe(false);
  const off = JSON.parse(readFileSync(scope.store, "utf8")).folders[key];
  // Switching off empties what a scan can find again, but keeps the lists that only the user can
  // supply.
  expect(off).toMatchObject({ findings: [], cache: {}, exclusions: ["B.env"] });
});

test("forgets folders that are gone or no longer granted", async () => {
  const [one, two] = [temporaryFolder(), temporaryFolder()];
  write(one, { "a.env": ASSIGNMENT });
  write(two, { "a.env": ASSIGNMENT });
  const roots = [one, two];
  const scope = host(roots);
  expect(await scope.rescan()).toHaveLength(2);
  // The next `rescanAll` drops the report of a folder that is missing from the grants, without
  // scanning it.
  roots.pop();
  expect(await scope.rescan()).toHaveLength(1);
  rmSync(one, { recursive: true });
  // No poll is needed here: for a folder that is gone, `rescanRoot` deletes the report before it
  // settles and queues nothing.
  await scope.rescanRoot(one);
  expect(scope.state().reports).toEqual([]);
  expect(await scope.openFinding({ root: one, path: "a.env", line: 1 })).toEqual({
    error: "That file is no longer present in the scanned folder.",
  });
});

test("shows nothing of a folder that was taken back during its scan", async () => {
  const project = temporaryFolder();
  write(project, { "a.env": ASSIGNMENT });
  const roots = [project];
  // The grant disappears after the scan was requested but before it has a result. The scope asks
  // for the grants again afterwards and so withholds the finding.
  const scope = host(roots, undefined, (request) => {
    roots.pop();
    return scanFolder(request);
  });
  expect(await scope.rescan()).toEqual([]);
});

test("looks into every granted folder, also where only letter case differs, and no other", async () => {
  const parent = temporaryFolder();
  const [upper, lower, other] = [join(parent, "App"), join(parent, "app"), join(parent, "other")];
  for (const folder of [upper, lower, other]) write(folder, { "a.env": ASSIGNMENT });
  const scope = host([upper, lower]);
  // `other` exists but is not granted, so this call neither queues nor publishes anything, and the
  // count that `rescan` waits for stays right.
  await scope.rescanRoot(other);
  await scope.rescan();
  expect(Object.keys(JSON.parse(readFileSync(scope.store, "utf8")).folders)).toEqual([
    upper,
    lower,
  ]);
});

// No scan comes first, as `openFinding` looks only at the disk and the projects. `inner/a.env`
// lies in both projects; the longer project path wins, and the relative path shrinks to `a.env`.
test("opens a finding in the innermost project, and none outside of all", async () => {
  const outer = temporaryFolder();
  write(outer, { "inner/a.env": ASSIGNMENT, "b.env": ASSIGNMENT });
  const inner = join(outer, "inner");
  const scope = host([outer, inner]);
  const open = (root: string, path: string) => scope.openFinding({ root, path, line: 0 });
  expect(await open(outer, "inner/a.env")).toMatchObject({ rootId: inner, relativePath: "a.env" });
  expect(await open(outer, "b.env")).toMatchObject({ rootId: outer });
  const knowledge = temporaryFolder();
  write(knowledge, { "a.env": ASSIGNMENT });
  expect(await open(knowledge, "a.env")).toEqual({
    error: "Open a project folder that contains this file to edit it in Vantor.",
  });
});

// The number tells how many stores are set aside as `.bad-` files. Broken JSON and another schema
// version make reading fail, so the file is kept aside. `null` and unsound entries are readable:
// they are dropped one by one and nothing is set aside.
test.each([
  ["{", 1],
  ['{"schemaVersion":2}', 1],
  ["null", 0],
  ['{"folders":{"/x":{"findings":[{"path":""},7],"cache":{"a":{}}}}}', 0],
])("starts from nothing when the store holds %j", async (text, setAside) => {
  const userData = temporaryFolder();
  writeFileSync(join(userData, "safeguard-scope.json"), text);
  const project = temporaryFolder();
  write(project, { "a.env": ASSIGNMENT });
  expect(await host([project], userData).rescan()).toEqual(["a.env:1"]);
  expect(readdirSync(userData).filter((name) => name.includes(".bad-"))).toHaveLength(setAside);
});

test("reads the page's requests", () => {
  expect([undefined, null, {}, { root: "/a" }].map(parseRescanRequest)).toEqual([
    undefined,
    undefined,
    undefined,
    "/a",
  ]);
  expect(() => parseRescanRequest({ root: "" })).toThrow("Rejected Dozo Zodod rescan request");
  // Two dots inside a name are no traversal, and a fraction is rounded down. A line that is not a
  // number becomes 0 instead of failing the request.
  expect(parseFindingReference({ root: "/a", path: "b..c", line: 2.7 }).line).toBe(2);
  expect(parseFindingReference({ root: "/a", path: "b", line: "2" }).line).toBe(0);
  for (const path of ["../b", "a/..", "a\0", 7]) {
    expect(() => parseFindingReference({ root: "/a", path })).toThrow(
      "Rejected Dozo Zodod open request",
    );
  }
});

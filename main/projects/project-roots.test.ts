/*
 * Runs the project list and its path checks against real folders below a temporary directory.
 * Apart from the test of the folder probe, each test gets a base folder, a store path and a
 * `createProjectRoots` instance of its own from `setUp`, directly or through `projectWithLinks`.
 * What an instance remembers passes through `projects.json`, so a second instance over the same
 * data folder must see what the first one stored.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createFolderProbe } from "../../base/folder-probe";
import { temporaryFolder } from "../../test/temporary-folder";
import { createProjectRoots } from "./project-roots";

/**
 * The data folder is only named here and not created, so a test that writes the store by hand has
 * to make it first.
 */
function setUp() {
  const base = temporaryFolder();
  const userData = join(base, "data");
  // Recursive, so that `one/app` makes its parent too and asking for an existing folder is no
  // error.
  const folder = (name: string) => {
    mkdirSync(join(base, name), { recursive: true });
    return join(base, name);
  };
  return {
    base,
    folder,
    store: join(userData, "projects.json"),
    roots: createProjectRoots(userData),
  };
}

test("keeps ids, order and visibility over a restart", async () => {
  const { base, folder, store, roots } = setUp();
  await roots.addProjectRoot(folder("api"));
  await roots.addProjectRoot(folder("web"));
  // The answer is the whole list in the order of adding, so the last call yields the first two
  // entries as well.
  const [api, web] = await roots.addProjectRoot(folder("docs"));
  for (const hidden of [api, web]) await roots.setProjectVisible(hidden?.id ?? "", false);
  // To become primary moves web to the front and shows it again, although the loop has just hidden
  // it. The hidden api keeps its flag.
  const after = await roots.setProjectPrimary(web?.id ?? "");
  expect(after.map(({ name, visible }) => [name, visible])).toEqual([
    ["web", true],
    ["api", false],
    ["docs", true],
  ]);
  expect(await createProjectRoots(join(base, "data")).listProjects()).toEqual(after);
  expect(readFileSync(store, "utf8")).toMatch(/^{\n {2}"roots": \[\n/);

  expect(await roots.removeProjectRoot(api?.id ?? "")).toHaveLength(2);
  // Removal takes the entry off the list and leaves the folder on disk alone.
  expect(existsSync(join(base, "api"))).toBe(true);
  await expect(roots.removeProjectRoot(api?.id ?? "")).rejects.toThrow("Rejected project update");
});

test("adds a folder once, by whatever path it is reached", async () => {
  const { base, folder, roots } = setUp();
  const [added] = await roots.addProjectRoot(folder("api"));
  // The target counts from the link's own folder, so this leads to `api` under the base. The
  // answer below must be the same entry, id included.
  symlinkSync("api", join(base, "link"));
  expect(await roots.addProjectRoot(join(base, "link"))).toEqual([added]);
  writeFileSync(join(base, "file"), "");
  await expect(roots.addProjectRoot(join(base, "file"))).rejects.toThrow("Rejected path");
});

test.each([
  ["a further key", { roots: [], extra: 1 }],
  ["a short id", { roots: [{ id: "a".repeat(35), path: "/a", visible: true }] }],
  ["an empty path", { roots: [{ id: randomUUID(), path: "", visible: true }] }],
])("sets a store with %s aside", async (_case, content) => {
  const { folder, store, roots } = setUp();
  folder("data");
  writeFileSync(store, JSON.stringify(content));
  // Listing is what reads the store. A store that does not fit counts as empty, and its content is
  // kept under the `.bad` name.
  expect(await roots.listProjects()).toEqual([]);
  expect(JSON.parse(readFileSync(`${store}.bad`, "utf8"))).toEqual(content);
});

test("reports what is wrong with one project on that project", async () => {
  const { base, folder, roots } = setUp();
  await roots.addProjectRoot(folder("fine"));
  await roots.addProjectRoot(folder("gone"));
  await roots.addProjectRoot(folder("unreadable"));
  await roots.addProjectRoot(folder("one/app"));
  await roots.addProjectRoot(folder("two/app"));
  rmSync(join(base, "gone"), { recursive: true });
  // A folder stands where a file is expected: the path exists and yet has no content to read. That
  // is an error, unlike the deleted folder, which is reported by `rootMissing`.
  mkdirSync(join(base, "unreadable/.vantor/project.yaml"), { recursive: true });
  // The two folders share nothing but their last name. Both are marked, not just the later one.
  const duplicate = "Duplicate logical project id across workspace grants.";
  expect(await roots.listProjects()).toMatchObject([
    { name: "fine", registryError: null },
    { name: "gone", registryError: null, rootMissing: true },
    { name: "unreadable", registryError: "This project folder could not be read." },
    { name: "app", registryError: duplicate },
    { name: "app", registryError: duplicate },
  ]);
});

test("waits for a dead mount only so long, with one look at a time", async () => {
  let looks = 0;
  // The promise never settles, so only the probe's own limit, its second argument, can end the
  // wait.
  const probe = createFolderProbe(() => {
    looks += 1;
    return new Promise(() => undefined);
  }, 20);
  const answers = await Promise.allSettled([probe("/dead"), probe("/dead")]);
  expect(answers.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  await expect.poll(() => looks).toBe(1);
  // The first look is still pending after both refusals, so a third call joins it and the count
  // stays at 1.
  await expect(probe("/dead")).rejects.toThrow("does not answer");
  expect(looks).toBe(1);
});

/** A project beside a folder that it may not reach, with links there and inside. */
async function projectWithLinks() {
  const { base, folder, roots } = setUp();
  const root = folder("project");
  folder("project/src");
  writeFileSync(join(folder("outside"), "secret.txt"), "");
  symlinkSync("../outside", join(root, "out"));
  // The target does not exist, so there is no real path to compare; the refusal has to come from
  // where the link points.
  symlinkSync("../outside/new.txt", join(root, "out-to-nothing"));
  symlinkSync("src", join(root, "inside"));
  const [project] = await roots.addProjectRoot(root);
  return { base, root, roots, rootId: project?.id ?? "" };
}

test.each([
  ["", ""],
  [".", ""],
  ["src/../src", "src"],
  ["inside", "src"],
  ["src/new/file.txt", "src/new/file.txt"],
  ["inside/new.txt", "src/new.txt"],
])("resolves %j inside the project", async (relativePath, reached) => {
  const { root, roots, rootId } = await projectWithLinks();
  // Links are followed for the part that exists and the missing rest is appended: `inside/new.txt`
  // becomes `src/new.txt`.
  expect(await roots.resolveProjectPath({ rootId, relativePath })).toBe(join(root, reached));
});

test.each([
  "..",
  "src/../../outside",
  "out",
  "out/secret.txt",
  "out/new.txt",
  "out/new/deeper.txt",
  "out-to-nothing",
])("refuses %j, which leads out of the project", async (relativePath) => {
  const { roots, rootId } = await projectWithLinks();
  await expect(roots.resolveProjectPath({ rootId, relativePath })).rejects.toThrow("Rejected path");
});

test("lists a folder with the names as they are, without links that lead out", async () => {
  const { root, roots, rootId } = await projectWithLinks();
  const names = [
    "line\nfeed",
    "\uFFFD.txt",
    '<b onclick="x">',
    "back\\slash",
    ".hidden",
    "'; rm -rf",
  ];
  // These can be created here but must not be listed. A backslash alone is no reason, as
  // `back\slash` above is expected in the list.
  const unreachable = ["a:b", "\\a", "a\\..\\b"];
  for (const name of [...names, ...unreachable]) writeFileSync(join(root, name), "");
  // Neither byte is valid UTF-8 on its own, so the path has to be a Buffer. Both names would
  // decode to the same replacement character and could not be told apart, whereas a name that
  // really contains that character is listed.
  for (const byte of [0xe4, 0xf6]) {
    writeFileSync(Buffer.concat([Buffer.from(`${root}/`), Buffer.of(byte)]), "");
  }
  const entries = await roots.listProjectFiles({ rootId, relativePath: "" });
  // A link counts as what it leads to, so `inside` is a directory, while `out` and
  // `out-to-nothing` are absent.
  expect(new Map(entries.map(({ name, directory }) => [name, directory]))).toEqual(
    new Map([...names.map((name) => [name, false] as const), ["inside", true], ["src", true]]),
  );
  await expect(roots.listProjectFiles({ rootId, relativePath: ".hidden" })).rejects.toThrow(
    "Rejected path",
  );
});

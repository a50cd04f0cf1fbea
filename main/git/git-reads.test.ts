/*
 * Brings repositories on disk into a known state with git and file writes, then checks what the
 * status and diff readings tell of them. Some tests plant a command that leaves a marker file
 * behind. Where the marker must be missing after a reading, plain git runs next and must leave it,
 * which shows that the command would have worked, so the order of those checks matters. The last
 * test feeds handwritten bytes straight to the two parsers.
 */
import { existsSync, mkdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gitBefore238, gitProject } from "../../test/git-project";
import { createGitReads } from "./git-reads";
import { parseNumstat, parsePorcelainV2 } from "./status-parser";

/**
 * Nothing keeps the controller, so this signal can't be aborted.
 */
const never = new AbortController().signal;

/**
 * Another environment stands for a machine without git, or with an older one.
 */
function reads(project: ReturnType<typeof gitProject>, env: NodeJS.ProcessEnv = project.env) {
  const { status, diff } = createGitReads({ loadProjects: project.loadProjects, env });
  return {
    status: () => status(project.id, never),
    diff: (relativePath: string, staged = false) =>
      diff({ projectId: project.id, relativePath, staged }, never),
  };
}

test("tells branch, changes and line totals", async () => {
  const project = gitProject();
  project.commit({ "old name.txt": "a\nb\nc\n", "b.txt": "1\n", "gone/c.txt": "2\n" });
  project.git("mv", "old name.txt", "1 intro.md");
  // The three additions are the second line of b.txt and both lines of new.txt, whose last one has
  // no end. The one deletion is gone/c.txt. The empty file and the plain rename add nothing.
  project.write({ "b.txt": "1\n2\n", "new.txt": "x\ny", "[id].tsx": "" });
  rmSync(join(project.root, "gone"), { recursive: true });
  const status = await reads(project).status();
  expect(status).toMatchObject({ branch: "main", additions: 3, deletions: 1, truncated: false });
  const entries = "entries" in status ? status.entries : [];
  // The first sign of a pair is the staged side, the second the working tree, and a dot means no
  // change there.
  expect(entries.map(({ path, xy, renameFrom }) => [path, xy, renameFrom])).toEqual([
    ["1 intro.md", "R.", "old name.txt"],
    ["b.txt", ".M", null],
    ["gone/c.txt", ".D", null],
    ["[id].tsx", "??", null],
    ["new.txt", "??", null],
  ]);
  // The file is gone together with its folder, and its path must still be accepted.
  expect(await reads(project).diff("gone/c.txt")).toMatchObject({
    text: expect.stringContaining("\n-2\n"),
  });
});

test("compares a renamed and edited file with what it was", async () => {
  const project = gitProject();
  project.commit({ "old.txt": "1\n2\n3\n4\n5\n6\n" });
  project.git("mv", "old.txt", "new.txt");
  project.write({ "new.txt": "1\n2\n3\n4\n5\n6\n7\n" });
  project.git("add", "-A");
  const { text = "" } = (await reads(project).diff("new.txt", true)) as { text?: string };
  expect(text).toContain("rename from old.txt");
  // The pattern wants a word character after the sign, so the "+++" and "---" headers don't match.
  // Were the file compared without its old path, all seven lines would be listed as added.
  expect(text.match(/^[+-]\w.*$/gm)).toEqual(["+7"]);
});

test("tells of a merge that waits for its commit and changes nothing", async () => {
  const project = gitProject();
  project.commit({ "a.txt": "1" });
  project.git("checkout", "-q", "-b", "side");
  project.commit({ "a.txt": "2" });
  project.git("checkout", "-q", "main");
  expect(await reads(project).status()).not.toHaveProperty("isMerging");
  // The "ours" strategy keeps the tree of main as it is, so the merge stages nothing and only its
  // unfinished state is left to tell of.
  project.git("merge", "-q", "--no-commit", "-s", "ours", "side");
  expect(await reads(project).status()).toMatchObject({ entries: [], isMerging: true });
});

test("a new repository has entries and no totals", async () => {
  const project = gitProject();
  project.write({ "a.txt": "a" });
  const status = await reads(project).status();
  expect(status).toMatchObject({ branch: "main", entries: [{ path: "a.txt" }] });
  // There is no HEAD to compare with yet, so the totals are left out, not given as zero.
  expect(status).not.toHaveProperty("additions");
});

test("a cut list has no totals, and a thousand entries are not cut", async () => {
  const project = gitProject();
  const files = Array.from({ length: 1000 }, (_, index) => [`f${index}`, ""]);
  // Gives the repository a HEAD. Without one the totals would be missing for another reason than
  // the cut list.
  project.commit({ first: "" });
  project.write(Object.fromEntries(files));
  expect(await reads(project).status()).toMatchObject({ truncated: false, additions: 0 });
  // This is the 1001st entry, one more than the list holds.
  project.write({ more: "" });
  const status = await reads(project).status();
  expect(status).toMatchObject({ truncated: true, entries: { length: 1000 } });
  expect(status).not.toHaveProperty("additions");
});

test("answers where there is no git and no repository, and refuses a part of a larger one", async () => {
  const project = gitProject();
  expect(await reads(project, { PATH: "/nowhere" }).status()).toEqual({ available: false });
  const inner = join(project.root, "inner");
  mkdirSync(inner);
  const root = { id: project.id, path: inner, visible: true };
  const { status } = createGitReads({ loadProjects: async () => [root], env: project.env });
  await expect(status(project.id, never)).rejects.toThrow("Repository is outside the project");
  // The inner folder now belongs to no repository, so the same reading gives an answer in place of
  // an error.
  rmSync(join(project.root, ".git"), { recursive: true });
  expect(await status(project.id, never)).toEqual({ available: true, repository: false });
  await expect(status("other", never)).rejects.toThrow("Unknown project");
});

test("diffs files by their names alone, and only those inside the project", async () => {
  const project = gitProject();
  // As git patterns, ":!x" would leave out x, and "[a].txt" would match a.txt as well. Each file
  // gets its own number, so a diff that took in a second file would show two new lines below.
  const names = ["commit", ":!x", "[a].txt", "a.txt", "with\nline end"];
  project.commit(Object.fromEntries(names.map((name) => [name, "old\n"])));
  project.write(Object.fromEntries(names.map((name) => [name, `new ${names.indexOf(name)}\n`])));
  // The zero byte makes it a binary file.
  project.write({ image: Buffer.from([1, 0, 2]) });
  project.git("add", "image");
  for (const [index, name] of names.entries()) {
    const { text = "" } = (await reads(project).diff(name)) as { text?: string };
    expect(text.match(/^\+new .*$/gm)).toEqual([`+new ${index}`]);
  }
  expect(await reads(project).diff("image", true)).toEqual({ binary: true });

  // By its name the path stays in the project; only following the link shows that it leads out.
  symlinkSync(project.home, join(project.root, "out"));
  await expect(reads(project).diff("out/.gitconfig")).rejects.toThrow("Rejected path");
  await expect(reads(project).diff("a/../..")).rejects.toThrow("Rejected path");
});

test("runs no program that the repository's own settings name", async () => {
  const project = gitProject();
  const trap = join(project.home, "trapped");
  // Besides leaving the marker it passes its input on, as a working filter would.
  const run = `touch '${trap}'; cat`;
  project.commit({ "a.txt": "old\n", ".gitattributes": "*.txt filter=mine diff=mine\n" });
  project.write({ "a.txt": "new\n" });
  const include = join(project.root, ".git", "more");
  const settings = {
    "core.fsmonitor": run,
    "diff.external": run,
    "diff.mine.textconv": run,
    "diff.mine.command": run,
    "filter.mine.clean": run,
    "filter.mine.required": "true",
    "include.path": include,
  };
  // Set only after the commit, as staging the files there would run the filter and leave the
  // marker too early.
  for (const [name, value] of Object.entries(settings)) project.git("config", name, value);
  // A filter setting that stands only in an included file must be found too.
  project.git("config", "-f", include, "filter.mine.process", run);
  expect(await reads(project).status()).toMatchObject({ additions: 1, deletions: 1 });
  expect(await reads(project).diff("a.txt")).toMatchObject({
    text: expect.stringContaining("+new"),
  });
  expect(existsSync(trap)).toBe(false);
  // The trap works.
  expect(() => project.git("status")).toThrow();
  expect(existsSync(trap)).toBe(true);

  // A filter that can't be switched off by its name.
  project.git("config", "filter.a=b.clean", run);
  // In git's "-c name=value" the name ends at the first equals sign, so the name "a=b" can't be
  // given there. The reading has to fail as a whole.
  await expect(reads(project).status()).rejects.toThrow("Git failed");
});

test("files that look like a repository are none", async () => {
  const project = gitProject();
  const trap = join(project.home, "trapped");
  rmSync(join(project.root, ".git"), { recursive: true });
  const settings = `[core]\nrepositoryFormatVersion = 0\nworktree = .\nfsmonitor = touch '${trap}'\n`;
  // With HEAD, objects and refs in it, the project folder itself looks like a bare repository to
  // git.
  project.write({
    HEAD: "ref: refs/heads/main\n",
    config: settings,
    "objects/x": "",
    "refs/x": "",
  });
  const none = { available: true, repository: false };
  expect(await reads(project).status()).toEqual(none);
  project.git("add", "config");
  // Plain git did take the folder for a repository and ran its setting.
  expect(existsSync(trap)).toBe(true);

  // Git before 2.38 has no setting for it.
  const old = gitBefore238(project);
  // The marker exists by now, so only the answer counts here.
  expect(await reads(project, old).status()).toEqual(none);
});

test("keeps the filters of the user's own settings", async () => {
  const project = gitProject();
  project.git("config", "--global", "filter.upper.clean", "tr a-z A-Z");
  project.commit({ ".gitattributes": "*.up filter=upper\n", "a.up": "text\n" });
  project.git("config", "filter.upper.clean", "false");
  // The commit stored "TEXT", and the user's filter turns "tExt" into the same, so nothing has
  // changed. With the filter off the file would differ, and with the repository's own "false" the
  // filter would fail.
  project.write({ "a.up": "tExt\n" });
  expect(await reads(project).status()).toMatchObject({ entries: [] });
});

test("fetches nothing that a partial clone lacks", async () => {
  const project = gitProject();
  const trap = join(project.home, "trapped");
  project.commit({ "a.txt": "old\n" });
  const blob = project.git("rev-parse", "HEAD:a.txt").trim();
  // A loose object lies in a folder named by the first two digits of its hash.
  rmSync(join(project.root, ".git/objects", blob.slice(0, 2), blob.slice(2)));
  // Git heeds the partial clone extension from this format version on.
  project.git("config", "core.repositoryFormatVersion", "1");
  project.git("config", "extensions.partialClone", "origin");
  project.git("config", "remote.origin.promisor", "true");
  project.git("config", "remote.origin.url", `ext::touch ${trap}`);
  // Git refuses the "ext" transport by default, and then the marker would be missing for the wrong
  // reason.
  project.git("config", "protocol.ext.allow", "always");
  project.write({ "a.txt": "new\n" });
  expect(await reads(project).status()).toMatchObject({ entries: [{ path: "a.txt" }] });
  // A diff needs the old content, which is the missing object; the status above does without it.
  await expect(reads(project).diff("a.txt")).rejects.toThrow("Git failed");
  expect(existsSync(trap)).toBe(false);
  expect(() => project.git("diff")).toThrow();
  expect(existsSync(trap)).toBe(true);
});

test("a rename's old path may look like any record", () => {
  const rename = "2 R. N... 100644 100644 100644 a a R100 new";
  // The old path follows the rename as a field of its own. Read as a record, "1 .M x" would become
  // a third entry. The zero byte is written "\x00" because a digit comes next, which "\0" doesn't
  // allow.
  const raw = Buffer.from(`# branch.ab +2 -1\0${rename}\x001 .M x\0? last\0`);
  expect(parsePorcelainV2(raw, false)).toMatchObject({
    ahead: 2,
    behind: 1,
    entries: [{ path: "new", renameFrom: "1 .M x" }, { path: "last" }],
  });
  // The output ends before the rename's old path, so one entry is expected and not two.
  expect(parsePorcelainV2(Buffer.from(`? a\0${rename}\0`), true).entries).toHaveLength(1);
  expect(() => parsePorcelainV2(Buffer.from("nonsense\0"), false)).toThrow("could not be read");
  // An empty path means that the next two fields are the old and the new name, so "3\t4\tx" is a
  // name and not counted. The image has no counts. That leaves 1 + 5 additions and 2 + 6
  // deletions.
  const numstat = Buffer.from("1\t2\t\x003\t4\tx\0new\0-\t-\timage\x005\t6\ta\0");
  expect(parseNumstat(numstat)).toEqual({ additions: 6, deletions: 8 });
});

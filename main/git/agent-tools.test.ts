import { execFileSync } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, join } from "node:path";
import { describe, expect, test } from "vitest";
import { gitBefore238, gitProject } from "../../test/git-project";
import { cloudKeyId, privateKeyHeader } from "../../test/made-up-secrets";
import { executeGitTool, type GitInspection } from "./agent-tools";

const never = new AbortController().signal;

function toolsOf(project: ReturnType<typeof gitProject>, more: Partial<GitInspection> = {}) {
  const events: unknown[] = [];
  const call = async (name: string, args?: unknown, roots = [project.root]) =>
    (await executeGitTool(name, args, roots, {
      authorize: async () => ({ allowed: true, safeguardPatterns: ["*.secret"] }),
      audit: (event) => events.push(event),
      signal: never,
      env: project.env,
      ...more,
    })) as Record<string, unknown>;
  return { call, events };
}

test("tells agents of changes and history", async () => {
  const project = gitProject();
  project.commit({ "a.txt": "one\n", "old.txt": "1\n2\n3\n" }, "Begin");
  project.commit({ "a.txt": "two\n" }, "Say two\n\nIn more words.");
  project.git("mv", "old.txt", "new.txt");
  project.write({ "a.txt": "three\n", "folder/b.txt": "b" });
  const { call, events } = toolsOf(project);

  expect(await call("git_status")).toEqual({
    ok: true,
    tool: "git_status",
    branch: "main",
    ahead: 0,
    behind: 0,
    clean: false,
    entries: [
      { path: "a.txt", kind: "ordinary", xy: ".M" },
      { path: "new.txt", kind: "rename", xy: "R.", rename_from: "old.txt" },
      { path: "folder/", kind: "untracked", xy: "??" },
    ],
    withheld: 0,
    truncated: false,
  });
  expect(await call("git_log", { limit: 1 })).toMatchObject({
    count: 1,
    commits: [{ subject: "Say two", author: "Anna" }],
  });
  expect(await call("git_log", { revision: "HEAD~1..main" })).toMatchObject({ count: 1 });
  const { commit } = await call("git_show", { revision: "HEAD", context_lines: 0 });
  expect(commit).toMatch(/^commit \w+\nAuthor: Anna\n.*In more words\..*-one\n\+two\n$/s);
  expect((await call("git_show", { revision: "HEAD", output: "names" })).commit).toContain(
    "M\ta.txt\n",
  );
  expect((await call("git_diff")).diff).toContain("+three");
  expect((await call("git_diff", { staged: true, output: "stat" })).diff).toContain("old.txt");
  expect((await call("git_diff", { base: "HEAD~1", target: "HEAD" })).diff).toContain("+two");
  expect((await call("git_diff", { paths: ["*.txt"] })).diff).toBe("");
  expect(events.at(-1)).toEqual({
    tool: "git_diff",
    outcome: "ok",
    withheld: 0,
    truncated: false,
  });
});

test("withholds protected files, whatever form the repository's settings give them", async () => {
  const project = gitProject();
  project.commit({ ".env": "A=1\n", "a b.txt": "x\n", "grüße.secret": "1\n", "x.txt": "x\n" });
  project.git("config", "diff.noprefix", "true");
  project.git("config", "diff.mnemonicPrefix", "true");
  project.git("config", "i18n.logOutputEncoding", "UTF-16");
  project.write({
    ".env": "A=2\n",
    "a b.txt": `${cloudKeyId}\n`,
    "grüße.secret": "2\n",
    "x.txt": "y\n",
  });
  const { call } = toolsOf(project);
  const { diff, withheld } = await call("git_diff", { context_lines: 0 });
  expect(withheld).toBe(3);
  expect(diff).toMatch(
    /^diff of \.env: withheld by Dozo Zodod\ndiff of a b\.txt: withheld by Dozo Zodod\ndiff of grüße\.secret: withheld by Dozo Zodod\ndiff --git a\/x\.txt b\/x\.txt\n/,
  );
  expect(await call("git_status")).toMatchObject({ withheld: 2, entries: { length: 2 } });

  project.git("mv", "grüße.secret", "plain.txt");
  expect((await call("git_diff", { staged: true })).diff).toBe(
    "diff of plain.txt: withheld by Dozo Zodod\n",
  );
  project.git("commit", "-q", "-a", "-m", `Use ${cloudKeyId}`);
  expect(await call("git_log", { limit: 1 })).toMatchObject({
    commits: [{ subject: "[withheld by Dozo Zodod]" }],
  });
  const { commit } = await call("git_show", { revision: "HEAD" });
  expect(commit).toMatch(/^\[withheld by Dozo Zodod: commit text\]\ndiff of /);
  expect(commit).not.toContain(cloudKeyId);
});

test("withholds a private key, also when a change shows neither its beginning nor its end", async () => {
  const project = gitProject();
  const end = privateKeyHeader().replace("BEGIN", "END");
  const keyWith = (line: string) => {
    const lines = Array.from({ length: 50 }, (_, at) => `${line.repeat(10)}${at}`);
    return [privateKeyHeader(), ...lines, end, ""].join("\n");
  };
  const key = keyWith("bGluZQ");
  const lines = " x\n".repeat(70);
  project.commit({ "near.txt": `${key}one\n`, "key.txt": key, "far.txt": `${key}${lines}one\n` });
  project.write({
    "near.txt": `${key}two\n`,
    "key.txt": key.replace("bGluZQ25", "bGluZQYW5v"),
    "far.txt": `${key}${lines}two\n`,
  });
  const { call } = toolsOf(project);
  const withheld = (name: string) => `diff of ${name}: withheld by Dozo Zodod\n`;
  for (const context_lines of [0, 3]) {
    const { diff } = await call("git_diff", { context_lines });
    expect(diff).toContain(withheld("near.txt"));
    expect(diff).toContain(withheld("key.txt"));
    // Git repeats a line from above, which may be one of the key's.
    expect(diff).toMatch(/^@@ .* @@\n(?: +x\n)*-one\n\+two$/m);
    expect(diff).not.toContain("bGluZQ");
  }
  project.git("commit", "-qam", "Change");
  const { commit } = await call("git_show", { revision: "HEAD", context_lines: 0 });
  expect(commit).toContain(withheld("key.txt"));
  expect(commit).not.toContain("bGluZQ");
});

/** Four plain files make a folder a repository for git. */
function writeRepository(folder: string, settings: string, objects = "objects") {
  for (const name of ["refs", objects]) mkdirSync(join(folder, name), { recursive: true });
  writeFileSync(join(folder, "HEAD"), "ref: refs/heads/main\n");
  writeFileSync(join(folder, "config"), settings);
}

const NOT_READABLE = { ok: false, code: "NOT_A_REPOSITORY" };

describe("a project that leads git into another one's history", () => {
  /** Two projects side by side. The first has no repository yet. */
  function neighbours() {
    const other = gitProject();
    other.commit({ "a.txt": "a\n" }, "Private");
    const root = join(other.home, "mine");
    mkdirSync(root);
    return { other, theirs: join(other.root, ".git"), root };
  }

  test.each<[string, (place: { theirs: string; root: string }) => void]>([
    [
      "files that look like a repository",
      ({ theirs, root }) => {
        writeRepository(root, "[core]\nrepositoryFormatVersion = 0\nworktree = .\n");
        writeFileSync(join(root, "commondir"), theirs);
      },
    ],
    ["a .git file", ({ theirs, root }) => writeFileSync(join(root, ".git"), `gitdir: ${theirs}\n`)],
    ["a .git link", ({ theirs, root }) => symlinkSync(theirs, join(root, ".git"))],
    [
      "a commondir",
      ({ theirs, root }) => {
        writeRepository(join(root, ".git"), "");
        writeFileSync(join(root, ".git", "commondir"), theirs);
      },
    ],
    [
      "links in its .git",
      ({ theirs, root }) => {
        writeRepository(join(root, ".git"), "", "unused");
        rmSync(join(root, ".git", "refs"), { recursive: true });
        for (const part of ["refs", "objects"]) {
          symlinkSync(join(theirs, part), join(root, ".git", part));
        }
      },
    ],
    [
      "borrowed objects, in two steps",
      ({ theirs, root }) => {
        writeRepository(join(root, ".git"), "", "objects/info");
        mkdirSync(join(root, "more", "info"), { recursive: true });
        writeFileSync(join(root, ".git/objects/info/alternates"), join(root, "more"));
        writeFileSync(join(root, "more/info/alternates"), join(theirs, "objects"));
        const main = readFileSync(join(theirs, "refs/heads/main"));
        mkdirSync(join(root, ".git/refs/heads"));
        writeFileSync(join(root, ".git/refs/heads/main"), main);
      },
    ],
  ])("by %s", async (_way, prepare) => {
    const { other, theirs, root } = neighbours();
    prepare({ root, theirs });
    const log = execFileSync("git", ["log"], { cwd: root, env: other.env, encoding: "utf8" });
    expect(log).toContain("Private");
    for (const env of [other.env, gitBefore238(other)]) {
      expect(await toolsOf(other, { env }).call("git_log", {}, [root])).toMatchObject(NOT_READABLE);
    }
  });

  test("unless the other one names it too, as a working tree or a submodule", async () => {
    const { other, root } = neighbours();
    const { call } = toolsOf(other);
    other.git("worktree", "add", "-q", "-f", root);
    expect(await call("git_log", {}, [root])).toMatchObject({ count: 1 });
    const allow = ["-c", "protocol.file.allow=always"];
    other.git(...allow, "submodule", "-q", "add", other.root, "part");
    expect(await call("git_log", {}, [join(other.root, "part")])).toMatchObject({ count: 1 });

    // A copy of the working tree is none.
    const copy = join(other.home, "copy");
    cpSync(root, copy, { recursive: true });
    expect(await call("git_log", {}, [copy])).toMatchObject(NOT_READABLE);
  });
});

test("runs no program that the repository's own settings name", async () => {
  const project = gitProject();
  project.commit({ "a.txt": "old\n", ".gitattributes": "*.txt filter=mine diff=mine\n" });
  project.write({ "a.txt": "new\n" });
  const trap = join(project.home, "trapped");
  const run = `touch '${trap}'; cat`;
  const names = [
    "core.fsmonitor",
    "core.pager",
    "pager.log",
    "diff.external",
    "diff.mine.textconv",
    "diff.mine.command",
    "filter.mine.clean",
    "filter.mine.smudge",
    "gpg.program",
  ];
  for (const name of names) project.git("config", name, run);
  project.git("config", "log.showSignature", "true");
  const { call } = toolsOf(project);
  for (const [tool, args] of [
    ["git_status", {}],
    ["git_log", {}],
    ["git_show", { revision: "HEAD" }],
    ["git_diff", {}],
  ] as const) {
    expect(await call(tool, args)).toMatchObject({ ok: true });
  }
  expect(existsSync(trap)).toBe(false);
});

test("stays within the roots that the turn may read", async () => {
  const project = gitProject();
  project.commit({ "part/a.txt": "a", "other/b.txt": "b" });
  project.write({ "part/a.txt": "2", "other/b.txt": "2" });
  mkdirSync(join(project.home, "empty"));
  const { call } = toolsOf(project);
  const part = join(project.root, "part");
  expect(await call("git_status", {}, [part])).toMatchObject({
    entries: [{ path: "part/a.txt" }],
  });
  expect(await call("git_status", { scope: "PART" }, [project.root, part])).toMatchObject({
    entries: { length: 1 },
  });
  const refusals: [unknown, string[], string][] = [
    [{}, ["/gone", ""], "No authorized project root is available"],
    [{ scope: basename(project.home) }, [part], "not an authorized project root"],
    [{ directory: ".." }, [part], "outside the authorized project root or does not exist"],
    [{}, [join(project.home, "empty")], "not a Git repository, or Git refused"],
  ];
  for (const [args, roots, message] of refusals) {
    const text = expect.stringContaining(message);
    expect(await call("git_status", args, roots)).toMatchObject({ ok: false, message: text });
  }
});

test("cuts long answers at a line's end, and ends a git that hangs", async () => {
  const project = gitProject();
  project.commit({ "a.txt": "" });
  project.write({ "a.txt": `${"x".repeat(99)}\n`.repeat(3000) });
  const answer = await toolsOf(project).call("git_diff");
  expect(answer).toMatchObject({
    truncated: true,
    note: expect.stringContaining("Output reached the size limit"),
  });
  expect(answer.diff).toMatch(/x{99}\n$/);

  const bin = join(project.home, "bin");
  mkdirSync(bin);
  writeFileSync(join(bin, "git"), "#!/bin/sh\nsleep 60\n", { mode: 0o755 });
  const env = { ...project.env, PATH: `${bin}:${project.env.PATH}` };
  expect(await toolsOf(project, { env, timeoutMs: 300 }).call("git_log")).toEqual({
    ok: false,
    code: "TIMEOUT",
    message: "Git did not answer in time",
  });
});

test("asks nothing of git for a call that is not authorised", async () => {
  const authorize = async () => ({ allowed: false, safeguardPatterns: [] });
  const { call, events } = toolsOf(gitProject(), { authorize });
  expect(await call("git_log")).toMatchObject({ code: "NOT_AUTHORIZED" });
  expect(events).toEqual([{ tool: "git_log", outcome: "denied", code: "NOT_AUTHORIZED" }]);
});

test.each([
  ["git_push", {}, "Unknown Git tool"],
  ["git_log", [], "Arguments must be an object"],
  ["git_status", { revision: "HEAD" }, 'Unsupported argument "revision"'],
  ["git_show", {}, '"revision" is required'],
  ["git_show", { revision: "--output=/tmp/x" }, "must be a commit hash, branch, tag"],
  ["git_diff", { base: "a..b" }, '"base" must be a single revision, not a range'],
  ["git_log", { revision: "a.." }, '"revision" is not a valid revision range'],
  ["git_diff", { target: "a" }, '"target" requires "base"'],
  ["git_diff", { base: "a", target: "b", staged: true }, "cannot be combined"],
  ["git_log", { limit: 101 }, '"limit" must be an integer from 1 to 100'],
  ["git_log", { paths: ["../x"] }, "Each path must be project-relative"],
  ["git_log", { paths: ["-x"] }, "Each path must be project-relative"],
  ["git_log", { revision: "gone" }, 'Revision "gone" is not a commit in this repository'],
])("refuses %s with %j", async (tool, args, message) => {
  const { call } = toolsOf(gitProject());
  const text = expect.stringContaining(message);
  expect(await call(tool, args)).toMatchObject({ ok: false, message: text });
});

import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { gitProject } from "../../test/git-project";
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

test("withholds a private key of which a change shows only the end", async () => {
  const project = gitProject();
  const end = privateKeyHeader().replace("BEGIN", "END");
  const key = `${privateKeyHeader()}\n${"bGluZQ\n".repeat(9)}${end}\n`;
  project.commit({ "notes.txt": `${key}one\n` });
  project.write({ "notes.txt": `${key}two\n` });
  const { call } = toolsOf(project);
  expect((await call("git_diff")).diff).toBe("diff of notes.txt: withheld by Dozo Zodod\n");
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

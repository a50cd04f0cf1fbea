/*
 * Runs staging, unstaging and reviews against real git repositories and checks both the answer and
 * what the index then holds. stagingOf wires a project to a staging service whose policy,
 * safeguard and clock the test can change while it runs. Most tests write or commit files, call
 * mutate and compare the staged names. The later ones carry the review id or approval id of one
 * answer into the next request, so the order of their calls matters. beforeAdd puts a script in
 * front of git, to change files at the moment when they are being added.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { GitIndexMutation } from "../../common/git-actions";
import type { PolicyDecision } from "../../common/settings";
import { gitProject } from "../../test/git-project";
import { cloudKeyId } from "../../test/made-up-secrets";
import { saveTemporaryFor } from "../projects/document-file";
import { createStagedAuthorizations } from "./staged-authorizations";
import { createGitStaging } from "./staging";

const secret = `id ${cloudKeyId}\n`;

/**
 * The closures read state at each call, so a test can switch the policy or the safeguard, or move
 * the clock, between two requests. Authorizations and staging share that clock, which starts at 0
 * and moves only when a test adds to it.
 */
function stagingOf(project: ReturnType<typeof gitProject>, decision: PolicyDecision = "allow") {
  const state = { decision, safeguard: true, now: 0 };
  const authorizations = createStagedAuthorizations(() => state.now);
  const staging = createGitStaging({
    loadProjects: project.loadProjects,
    env: project.env,
    authorizations,
    decision: async () => state.decision,
    safeguardEnabled: async () => state.safeguard,
    now: () => state.now,
  });
  // One controller serves all requests of this staging: once it is aborted, later calls get an
  // aborted signal too. The page is 1 unless a test passes another.
  const controller = new AbortController();
  const caller = (pageId = 1) => ({ pageId, signal: controller.signal });
  const { id: projectId } = project;
  const mutate = (
    operation: GitIndexMutation["operation"],
    relativePath: string | null = null,
    approvalId: string | null = null,
    pageId = 1,
  ) => {
    const request = { projectId, operation, relativePath, approvalId } as GitIndexMutation;
    return staging.mutate(request, caller(pageId));
  };
  const stageReviewed = (reviewId: string, ...relativePaths: string[]) =>
    staging.stageReviewed({ projectId, reviewId, relativePaths, approvalId: null }, caller());
  const refresh = (reviewId: string, pageId = 1) =>
    staging.refreshReview({ projectId, reviewId }, pageId);
  const scope = { pageId: 1, projectId, root: project.root };
  return { ...staging, state, mutate, stageReviewed, refresh, authorizations, scope, controller };
}

// Names such as these mean something else to git when read as an option or a pattern: -n is an
// option, :!x an exclusion, and [id].tsx a set of characters. They are listed in git's byte order,
// so after the step with index 2 the staged names must equal the first three. The commit in the
// middle repeats the unstaging with a HEAD to go back to.
test("stages and unstages each file by its name alone, also before the first commit", async () => {
  const project = gitProject();
  const names = ["-n", "0:z.txt", "1 intro.md", ":!x", "[id].tsx", "a\nb", "i"];
  project.write(Object.fromEntries(names.map((name) => [name, "x"])));
  const { mutate } = stagingOf(project);
  for (const [index, name] of names.entries()) {
    const outcome = await mutate("stage", name);
    expect([name, outcome]).toEqual([name, { status: "changed", message: "Staged change." }]);
    expect(project.staged()).toEqual(names.slice(0, index + 1));
  }
  const others = names.filter((name) => name !== "[id].tsx");
  expect(await mutate("unstage", "[id].tsx")).toMatchObject({ message: "Unstaged change." });
  expect(project.staged()).toEqual(others);
  project.git("commit", "-q", "--allow-empty", "-m", "Begin");
  project.write({ "[id].tsx": "y", i: "y" });
  await mutate("stage-all");
  await mutate("unstage", "[id].tsx");
  expect(project.staged()).toEqual(["i"]);
});

// The merge has to fail, to leave both.txt in conflict. The rename is already staged by git mv, so
// Stage All finds just the deletion of gone.txt: 1 change. Unstaging counts 3, because the rename
// is two paths, old.txt and new.txt. The conflict is still there at the end, as UU.
test("stages deletions and renames, leaves conflicts, and takes all of it back", async () => {
  const project = gitProject();
  project.commit({ "folder/gone.txt": "gone\n", "old.txt": "a\nb\nc\nd\n", "both.txt": "1\n" });
  project.git("checkout", "-q", "-b", "side");
  project.commit({ "both.txt": "2\n" });
  project.git("checkout", "-q", "main");
  project.commit({ "both.txt": "3\n" });
  expect(() => project.git("merge", "side")).toThrow();
  rmSync(join(project.root, "folder"), { recursive: true });
  project.git("mv", "old.txt", "new.txt");
  const { mutate } = stagingOf(project);
  expect(await mutate("stage-all")).toEqual({ status: "changed", message: "Staged 1 change." });
  expect(await mutate("stage-all")).toMatchObject({ message: "No changes to stage." });
  expect(await mutate("unstage-all")).toMatchObject({ message: "Unstaged 3 changes." });
  const status = project.git("status", "--porcelain").trimEnd().split("\n");
  expect(status).toEqual(["UU both.txt", " D folder/gone.txt", " D old.txt", "?? new.txt"]);
});

test("stages the commit that a submodule stands at, and no repository that is none", async () => {
  const project = gitProject();
  const other = gitProject();
  other.commit({ "b.txt": "b" });
  // Without this setting, newer versions of git refuse to clone a submodule from a local path.
  project.git("-c", "protocol.file.allow=always", "submodule", "-q", "add", other.root, "sub");
  project.git("commit", "-q", "-m", "Add a module");
  project.git("init", "-q", "nested");
  const { mutate } = stagingOf(project);
  // An empty commit is enough: the submodule's HEAD moves, and that commit id is what the outer
  // index holds for it.
  const goOn = () => project.git("-C", "sub", "commit", "-q", "--allow-empty", "-m", "Go on");
  goOn();
  expect(await mutate("stage", "sub")).toMatchObject({ message: "Staged change." });
  expect(project.staged()).toEqual(["sub"]);
  goOn();
  expect(await mutate("stage-all")).toMatchObject({
    message: "Staged 1 change. 1 change not staged.",
    skipped: [{ path: "nested", reason: "unsafe-path" }],
  });
  // Empty means that the index names the submodule's latest commit, so the second move was staged
  // as well. The folder "nested" doesn't show here, as git diff leaves out what is untracked.
  expect(project.git("diff", "--name-only")).toBe("");
});

// Setting the sparse checkout to "in" takes out/a.txt from the disk, and the write puts it back
// with other content. Git declines to add paths outside of the checkout, so of four changes two
// are staged and two are reported as left out, and the answer is partial instead of failed.
test("stages the rest where git leaves out what lies outside of a sparse checkout", async () => {
  const project = gitProject();
  project.commit({ "in/a.txt": "1", "out/a.txt": "1" });
  project.git("sparse-checkout", "set", "in");
  project.write({ "in/a.txt": "2", "in/new.txt": "2", "out/a.txt": "2", "out/new.txt": "2" });
  const { mutate } = stagingOf(project);
  expect(await mutate("stage-all")).toEqual({
    status: "partial",
    message: "Staged 2 changes. 2 changes not staged.",
    done: 2,
    skipped: [
      { path: "out/a.txt", reason: "left-out" },
      { path: "out/new.txt", reason: "left-out" },
    ],
  });
  expect(project.staged()).toEqual(["in/a.txt", "in/new.txt"]);
});

// Staging "folder" as a file also takes folder/a.txt out of the index. That leaves 4 changes for
// Stage All: ignored/b.txt and file are deleted, file/a.txt and .gitignore are new. Unstaging
// counts 7 paths: these four, ignored/a.txt, folder and folder/a.txt.
test("stages what lies in an ignored folder, and a file in the place of a folder", async () => {
  const project = gitProject();
  const files = { "ignored/a.txt": "1", "ignored/b.txt": "1", "folder/a.txt": "1", file: "1" };
  project.commit(files);
  for (const path of ["ignored/b.txt", "folder", "file"]) {
    rmSync(join(project.root, path), { recursive: true });
  }
  project.write({ "ignored/a.txt": "2", folder: "2", "file/a.txt": "2", ".gitignore": "ignored" });
  const { mutate } = stagingOf(project);
  for (const path of ["ignored/a.txt", "folder"]) {
    expect(await mutate("stage", path)).toMatchObject({ message: "Staged change." });
  }
  expect(await mutate("stage-all")).toMatchObject({ message: "Staged 4 changes." });
  // The second column of the porcelain status is the working tree. A letter there, or the ?? of an
  // untracked file, would be a change that was not staged.
  expect(project.git("status", "--porcelain")).not.toMatch(/^.[^ ]/m);
  expect(await mutate("unstage-all")).toMatchObject({ message: "Unstaged 7 changes." });
  expect(project.staged()).toEqual([]);
});

// For git, folder/a.txt is deleted and "folder" is new, but the path of the first now leads
// through a link. Both are skipped, and b.txt must still be staged. The link points to nothing, so
// resolving it can't succeed either.
test("a folder that has become a link keeps nothing else from being staged", async () => {
  const project = gitProject();
  project.commit({ "folder/a.txt": "a" });
  rmSync(join(project.root, "folder"), { recursive: true });
  symlinkSync("nowhere", join(project.root, "folder"));
  project.write({ "b.txt": "b" });
  const { mutate } = stagingOf(project);
  expect(await mutate("stage-all")).toMatchObject({
    message: "Staged 1 change. 2 changes not staged.",
    skipped: [{ path: "folder/a.txt", reason: "unsafe-path" }, { path: "folder" }],
  });
});

// Four changes give two staged and two held back, for different reasons: keys.txt because of its
// content, the link because of its kind.
test("Stage All holds back what is flagged and what is no plain file", async () => {
  const project = gitProject();
  project.write({ "a.txt": "a", "b.txt": "b", "keys.txt": secret });
  symlinkSync("a.txt", join(project.root, "link"));
  const { mutate, state } = stagingOf(project);
  const outcome = await mutate("stage-all");
  expect(outcome).toMatchObject({
    status: "partial",
    message: "Staged 2 changes. 2 changes not staged.",
    done: 2,
    skipped: [
      { path: "keys.txt", reason: "secret-safeguard" },
      { path: "link", reason: "unsafe-path" },
    ],
    review: { root: project.root, findings: [{ path: "keys.txt", line: 1, status: "OPEN" }] },
  });
  // The answer goes to the page, so it may say where the finding is but must not contain the key
  // itself.
  expect(JSON.stringify(outcome)).not.toContain(cloudKeyId);
  expect(await mutate("stage", "keys.txt")).toEqual({
    status: "blocked",
    message:
      "This file requires Secret Safeguard review before staging: keys.txt. No secret value was displayed.",
  });
  // Turning the safeguard off lets keys.txt through, but the link stays blocked, because that rule
  // doesn't depend on the safeguard.
  state.safeguard = false;
  expect(await mutate("stage", "keys.txt")).toMatchObject({ status: "changed" });
  expect(await mutate("stage", "link")).toMatchObject({ status: "blocked" });
  expect(project.staged()).toEqual(["a.txt", "b.txt", "keys.txt"]);
});

// The temporary file stands next to app.ts under the name that a save would give it. Both ways to
// reach it are tried: Stage All, and staging the whole folder by its name.
test("never stages what a killed save has left behind", async () => {
  const project = gitProject();
  project.write({ "src/app.ts": "x", [saveTemporaryFor("src/app.ts")]: "half" });
  const { mutate } = stagingOf(project);
  await mutate("stage-all");
  expect(project.staged()).toEqual(["src/app.ts"]);
  await mutate("unstage-all");
  await mutate("stage", "src");
  expect(project.staged()).toEqual(["src/app.ts"]);
});

// The index holds a rename as a deletion of old.txt and an addition of new.txt. Taking back only
// new.txt would leave the deletion staged. other.txt shows that nothing beyond the pair is
// touched.
test("unstaging a renamed file takes back both halves", async () => {
  const project = gitProject();
  project.commit({ "old.txt": "a\nb\nc\n", "other.txt": "1\n" });
  project.git("mv", "old.txt", "new.txt");
  project.write({ "other.txt": "2\n" });
  const { mutate } = stagingOf(project);
  await mutate("stage", "other.txt");
  expect(await mutate("unstage", "new.txt")).toMatchObject({ message: "Unstaged change." });
  expect(project.staged()).toEqual(["other.txt"]);
});

// Staged are the 1100 small files and the five of 8 MiB, which makes 1105. The file of 16 MiB is
// over the limit for a scan, so it is held back like the flagged one, but gets no review. With the
// safeguard off it can be staged, hence 1106 at the end.
test("stages any number of changes, each looked at, and says what is too large for that", async () => {
  const project = gitProject();
  const files = Array.from({ length: 1100 }, (_, index) => [`f${index}`, "x"]);
  const large = Buffer.alloc(8 * 1024 * 1024);
  project.write({
    ...Object.fromEntries(files),
    "keys/a.txt": secret,
    ...Object.fromEntries([1, 2, 3, 4, 5].map((name) => [`a/large${name}`, large])),
    "too-large": Buffer.concat([large, large]),
  });
  const { mutate, state } = stagingOf(project);
  expect(await mutate("stage-all")).toMatchObject({
    message: "Staged 1105 changes. 2 changes not staged.",
    skipped: [
      { path: "keys/a.txt", reason: "secret-safeguard" },
      { path: "too-large", reason: "too-large" },
    ],
    review: { findings: [{ path: "keys/a.txt" }] },
  });
  expect(await mutate("stage", "too-large")).toEqual({
    status: "blocked",
    message:
      "This file is too large for Secret Safeguard to look at: too-large. Stage and commit it in a terminal.",
  });
  state.safeguard = false;
  expect(await mutate("stage", "too-large")).toMatchObject({ status: "changed" });
  expect(await mutate("unstage-all")).toMatchObject({ message: "Unstaged 1106 changes." });
});

test("names a lock that git has left behind", async () => {
  const project = gitProject();
  project.write({ "keys.txt": secret });
  const { mutate, stageReviewed } = stagingOf(project);
  const { review } = await mutate("stage-all");
  project.write({ "a.txt": "a", ".git/index.lock": "" });
  const locked = {
    status: "failed",
    message:
      "Git is locked by .git/index.lock: another Git command is running, or one was ended early. If none is running, delete that file and try again.",
  };
  // The lock makes git fail, but by then the old review has been replaced. The answer must
  // therefore carry a review with the same findings, or the user would have to run Stage All
  // again.
  expect(await stageReviewed(review?.reviewId ?? "", "keys.txt")).toMatchObject({
    ...locked,
    review: { findings: review?.findings },
  });
  expect(await mutate("stage", "a.txt")).toEqual(locked);
  expect(await mutate("stage-all")).toEqual(locked);
});

test("runs no program of a folder that came with its repository, but the filters it names", async () => {
  const project = gitProject();
  const traps = join(project.home, "traps");
  // Leaves a file with its name behind when it runs, and then passes its input on with cat, so
  // that it also works as a filter. The names in the traps folder tell which programs were
  // started.
  const trap = (name: string) => `touch '${join(traps, name)}'; cat`;
  const trapped = () => readdirSync(traps);
  const base = { "a.txt": "a\r\n", ".gitattributes": "*.txt filter=mine text=auto\n" };
  project.write(base);
  // Git compares what is as new as its index, and would want the file that is missing below.
  utimesSync(join(project.root, "a.txt"), 1, 1);
  project.commit({ "b.txt": "b" });
  mkdirSync(traps);
  const hooks = join(project.root, ".git/hooks");
  for (const hook of ["post-index-change", "reference-transaction"]) {
    writeFileSync(join(hooks, hook), `#!/bin/sh\n${trap(hook)}\n`, { mode: 0o755 });
  }
  // The other side of a partial clone is asked for what is missing, with any program as the way.
  const blob = project.git("rev-parse", ":a.txt").trim();
  rmSync(join(project.root, ".git/objects", blob.slice(0, 2), blob.slice(2)));
  const settings = {
    "core.fsmonitor": trap("monitor"),
    "extensions.partialClone": "origin",
    "remote.origin.promisor": "true",
    "remote.origin.url": `ext::touch ${join(traps, "remote")}`,
    "protocol.ext.allow": "always",
    "filter.mine.clean": trap("filter"),
  };
  for (const [name, value] of Object.entries(settings)) project.git("config", name, value);
  // Emptied after the setup, so that only what the staging itself starts is counted from here on.
  rmSync(traps, { recursive: true });
  mkdirSync(traps);

  const { mutate } = stagingOf(project, "ask");
  // The message comes from the first call, which asks for approval, and the status from the
  // second, which uses it. The test can thus check what the user is told before anything runs.
  const approved = async (operation: "stage" | "unstage", path: string) => {
    const { approvalId, message } = await mutate(operation, path);
    const { status } = await mutate(operation, path, approvalId);
    return { status, message };
  };
  project.write({ "b.txt": "new" });
  expect(await approved("stage", "b.txt")).toEqual({
    status: "changed",
    message: `Global Policy requires approval to stage this change. The repository's own settings make Git run: ${trap("filter")}`,
  });
  expect(trapped()).toEqual(["filter"]);
  rmSync(join(traps, "filter"));
  expect(await approved("unstage", "b.txt")).toEqual({
    status: "changed",
    message: "Global Policy requires approval to unstage this change.",
  });
  // With text=auto and CRLF line ends, git wants to look at the version in the index, whose blob
  // was deleted above. Fetching it would start the command in the remote's address. That only the
  // filter has left its mark shows that nothing was fetched, and that the unstaging before it
  // started no other trap.
  project.write({ "a.txt": "new\r\n" });
  await approved("stage", "a.txt");
  expect(trapped()).toEqual(["filter"]);
});

// The first three attempts differ from what was approved in one respect each: the path, the
// operation and the page. Asking again for the same request makes the earlier approval void. At
// exactly 5 minutes an approval still holds, and one millisecond later it doesn't.
test("an approval serves once, for one request of one page, for five minutes", async () => {
  const project = gitProject();
  project.write({ "a.txt": "a", "b.txt": "b" });
  const { mutate, state } = stagingOf(project, "ask");
  const ask = async (path = "a.txt") => {
    const answer = await mutate("stage", path);
    expect(answer).toMatchObject({
      status: "approval-required",
      message: "Global Policy requires approval to stage this change.",
    });
    return answer.approvalId ?? "";
  };
  const invalid = {
    status: "blocked",
    message: "Git action approval is invalid or expired.",
  };
  expect(await mutate("stage", "b.txt", await ask())).toEqual(invalid);
  expect(await mutate("unstage", "a.txt", await ask())).toEqual(invalid);
  expect(await mutate("stage", "a.txt", await ask(), 2)).toEqual(invalid);
  const replaced = await ask();
  const current = await ask();
  expect(await mutate("stage", "a.txt", replaced)).toEqual(invalid);
  expect(await mutate("stage", "a.txt", current)).toMatchObject({ status: "changed" });
  expect(await mutate("stage", "a.txt", current)).toEqual(invalid);

  const atTheLastMoment = await ask("b.txt");
  state.now += 5 * 60 * 1000;
  expect(await mutate("stage", "b.txt", atTheLastMoment)).toMatchObject({ status: "changed" });
  const late = await ask("b.txt");
  state.now += 5 * 60 * 1000 + 1;
  expect(await mutate("stage", "b.txt", late)).toEqual(invalid);

  state.decision = "block";
  expect(await mutate("stage", "b.txt")).toEqual({
    status: "blocked",
    message: "Global Policy blocks git.commit.",
  });
});

// Follows one review through its life. Another page can't use it, and a request with an unknown
// path stages nothing but leaves it valid. Then a.txt is staged, b.txt is refused because it has a
// line more, and c.txt, which wasn't chosen, drops out of the new review because it is clean by
// now.
test("stages exactly what was reviewed, and remembers it", async () => {
  const project = gitProject();
  project.write({ "a.txt": secret, "b.txt": secret, "c.txt": secret });
  const { mutate, stageReviewed, refresh, authorizations, scope } = stagingOf(project);
  const { review } = await mutate("stage-all");
  const reviewId = review?.reviewId ?? "";
  expect(await refresh(reviewId, 2)).toMatchObject({ status: "failed" });
  expect(await stageReviewed(reviewId, "a.txt", "other.txt")).toMatchObject({
    message: "A selected file was not part of this review. Nothing was staged.",
  });
  project.write({ "b.txt": `${secret}more\n`, "c.txt": "clean\n" });
  // a.txt is named twice but must count once, both in the message and in done.
  const outcome = await stageReviewed(reviewId, "a.txt", "b.txt", "a.txt");
  expect(outcome).toMatchObject({
    status: "partial",
    message:
      "Staged 1 file after review. 1 file not staged. 1 file changed since review and needs a new review.",
    done: 1,
    skipped: [{ path: "b.txt", reason: "changed-since-review" }],
    review: { findings: [{ path: "b.txt" }] },
  });
  expect(project.staged()).toEqual(["a.txt"]);
  const oid = project.git("rev-parse", ":a.txt").trim();
  expect(authorizations.isAuthorized(scope, "a.txt", oid)).toBe(true);
  await mutate("unstage", "a.txt");
  // Unstaging takes the authorization back, although the content with this id was reviewed before.
  expect(authorizations.isAuthorized(scope, "a.txt", oid)).toBe(false);

  // The staging above has stored a new review, so the first id no longer leads anywhere. The id
  // from that outcome does, and with b.txt clean nothing is left to review: 1 file dropped, and
  // null in place of a review.
  expect(await refresh(reviewId)).toMatchObject({
    status: "failed",
    message: "This review is no longer valid. Run Stage All again.",
  });
  project.write({ "b.txt": "clean\n" });
  expect(await refresh(outcome.review?.reviewId ?? "")).toEqual({
    status: "ok",
    message: "Scanned again. 1 file no longer needs review or can no longer be reviewed.",
    review: null,
  });
});

/** Lets a script come before each `git add`, which can run it itself by `git "$@"`. */
function beforeAdd(project: ReturnType<typeof gitProject>, script: string) {
  const bin = join(project.home, "bin");
  mkdirSync(bin);
  const { PATH = "" } = project.env;
  // Setting PATH back inside the script makes "git" mean the real one, or the script would call
  // itself without end. The pattern has a space on both sides of add, so it matches when options
  // stand before the word and arguments after it.
  const lines = ["#!/bin/sh", `PATH=${PATH}`, `case "$*" in *" add "*) ${script} ;; esac`];
  writeFileSync(join(bin, "git"), [...lines, 'exec git "$@"', ""].join("\n"), { mode: 0o755 });
  // Changes the env object that stagingOf has already passed on, so this also works after the
  // staging was created.
  project.env.PATH = `${bin}:${PATH}`;
}

test("a cancelled staging leaves nothing staged that changed since the review", async () => {
  const project = gitProject();
  project.write({ "a.txt": secret });
  const { mutate, stageReviewed, controller } = stagingOf(project);
  const { review } = await mutate("stage-all");
  // The file changes just before the real git adds it, so content that nobody reviewed gets into
  // the index. The marker then tells the test that this has happened, and the sleep keeps the
  // command running so that the abort hits it in the middle.
  beforeAdd(project, `echo more >> a.txt; git "$@"; touch ../added; sleep 60`);
  const outcome = stageReviewed(review?.reviewId ?? "", "a.txt");
  await expect.poll(() => existsSync(join(project.home, "added"))).toBe(true);
  expect(project.staged()).toEqual(["a.txt"]);
  controller.abort();
  expect(await outcome).toMatchObject({ status: "failed", message: "Git action was cancelled." });
  // The unstaging has to run although the request was cancelled. The script doesn't slow it down,
  // since it steps in for add alone.
  expect(project.staged()).toEqual([]);
});

// The script removes b.tmp after the changes were listed and before git adds them. The missing
// file must not keep a.txt and c.txt from being staged, and it isn't reported as skipped.
test("stages the others when a file is gone by then", async () => {
  const project = gitProject();
  project.write({ "a.txt": "a", "b.tmp": "b", "c.txt": "c" });
  beforeAdd(project, "rm -f b.tmp");
  const { mutate } = stagingOf(project);
  expect(await mutate("stage-all")).toEqual({ status: "changed", message: "Staged 2 changes." });
  expect(project.staged()).toEqual(["a.txt", "c.txt"]);
});

// Here the signal is aborted before the request begins, so the answer must be the same as for one
// stopped midway, with nothing staged.
test("a cancelled request says so", async () => {
  const project = gitProject();
  project.write({ "a.txt": "a" });
  const { mutate, controller } = stagingOf(project);
  controller.abort();
  expect(await mutate("stage", "a.txt")).toEqual({
    status: "failed",
    message: "Git action was cancelled.",
  });
  expect(project.staged()).toEqual([]);
});

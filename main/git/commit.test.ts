import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { PolicyDecision } from "../../common/settings";
import { gitProject } from "../../test/git-project";
import { cloudKeyId } from "../../test/made-up-secrets";
import { createGitCommits } from "./commit";
import { createStagedAuthorizations } from "./staged-authorizations";

const secret = `id ${cloudKeyId}\n`;

function commitsOf(
  project: ReturnType<typeof gitProject>,
  decision: PolicyDecision = "allow",
  env: NodeJS.ProcessEnv = project.env,
) {
  const state = { now: 0, safeguard: true };
  const authorizations = createStagedAuthorizations(() => state.now);
  const commits = createGitCommits({
    loadProjects: project.loadProjects,
    env,
    authorizations,
    decision: async () => decision,
    safeguardEnabled: async () => state.safeguard,
    now: () => state.now,
  });
  const controller = new AbortController();
  const commit = (
    message: string,
    { reviewId = null, approvalId = null }: Record<string, string | null | undefined> = {},
  ) =>
    commits.commit(
      { projectId: project.id, message, reviewId, approvalId },
      { pageId: 1, signal: controller.signal },
    );
  const subjects = () => project.git("log", "--format=%s").trim().split("\n");
  return { commit, state, authorizations, controller, subjects };
}

test("commits what is staged, with a message that looks like an option", async () => {
  const project = gitProject();
  project.write({ "a.txt": "a", "0:z.txt": "z", "image.png": Buffer.from([0, 1]) });
  project.git("add", "-A");
  project.write({ "a.txt": "later" });
  const { commit, subjects } = commitsOf(project);
  expect(await commit("--amend")).toEqual({
    status: "committed",
    message: "Committed staged changes.",
  });
  expect(subjects()).toEqual(["--amend"]);
  expect(project.git("show", "HEAD:a.txt")).toBe("a");
  expect(await commit("Again")).toMatchObject({ status: "failed", reason: "nothing-staged" });
});

test.each([
  ["merge", ["merge", "-q", "--no-commit", "-s", "ours", "side"]],
  ["cherry-pick", ["cherry-pick", "--strategy=ours", "side"]],
])("finishes a %s that changes nothing", async (_kind, args) => {
  const project = gitProject();
  project.commit({ "a.txt": "1" });
  project.git("checkout", "-q", "-b", "side");
  project.commit({ "a.txt": "2" }, "Side");
  project.git("checkout", "-q", "main");
  try {
    project.git(...args);
  } catch {
    // A cherry-pick fails where nothing is left of it, and waits.
  }
  const { commit, subjects } = commitsOf(project);
  expect(await commit("Merge")).toMatchObject({ status: "committed" });
  expect(subjects()[0]).toBe("Merge");
});

test("commits a submodule beside files", async () => {
  const project = gitProject();
  const other = gitProject();
  other.commit({ "b.txt": "b" });
  project.git("-c", "protocol.file.allow=always", "submodule", "-q", "add", other.root, "sub");
  const { commit } = commitsOf(project);
  expect(await commit("Add a module")).toMatchObject({ status: "committed" });
});

test("says that git knows no committer, or that a hook refuses", async () => {
  const project = gitProject();
  project.write({ "a.txt": "a" });
  project.git("add", "-A");
  const hook = join(project.root, ".git/hooks/pre-commit");
  writeFileSync(hook, "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  expect(await commitsOf(project).commit("Begin")).toEqual({
    status: "failed",
    message: "Git commit failed. Check the staged changes, Git identity, and commit hooks.",
  });
  project.git("config", "--global", "--remove-section", "user");
  project.git("config", "--global", "user.useConfigOnly", "true");
  expect(await commitsOf(project).commit("Begin")).toMatchObject({ reason: "identity-missing" });
});

test("signs with what the user's session offers", async () => {
  const project = gitProject();
  const signer = join(project.home, "signer");
  // Answers as gpg does, only when it can reach the agent.
  const answer = 'echo "[GNUPG:] SIG_CREATED " >&2; echo "-----BEGIN PGP SIGNATURE-----"';
  writeFileSync(signer, `#!/bin/sh\ncat >/dev/null\n[ -n "$GNUPGHOME" ] || exit 1\n${answer}\n`, {
    mode: 0o755,
  });
  project.git("config", "--global", "gpg.program", signer);
  project.git("config", "--global", "commit.gpgSign", "true");
  project.write({ "a.txt": "a" });
  project.git("add", "-A");
  expect(await commitsOf(project).commit("Begin")).toMatchObject({ status: "failed" });
  const env = { ...project.env, GNUPGHOME: project.home };
  expect(await commitsOf(project, "allow", env).commit("Begin")).toMatchObject({
    status: "committed",
  });
});

test("flagged files need a review of exactly this commit, then the approval", async () => {
  const project = gitProject();
  project.write({ "a.txt": secret, "b.txt": "clean" });
  project.git("add", "-A");
  const { commit, state } = commitsOf(project, "ask");
  const first = await commit("Add a key");
  expect(first).toMatchObject({
    status: "blocked",
    reason: "safeguard-review",
    message:
      "Dozo Zodod found possible secret exposure in 1 staged file. Review it before committing.",
    review: { findings: [{ path: "a.txt" }] },
  });
  const other = await commit("Another message", { reviewId: first.review?.reviewId });
  expect(other).toMatchObject({
    message:
      "The staged content or commit message changed since the review. Review the flagged files again.",
  });
  const reviewId = other.review?.reviewId;
  const asked = await commit("Another message", { reviewId });
  expect(asked).toMatchObject({ status: "approval-required" });
  const { approvalId } = asked;
  project.write({ "c.txt": "more" });
  project.git("add", "-A");
  const changed = await commit("Another message", { reviewId, approvalId });
  expect(changed).toMatchObject({ status: "blocked", reason: "safeguard-review" });

  const again = { reviewId: changed.review?.reviewId };
  const approved = { ...again, approvalId: (await commit("Another message", again)).approvalId };
  state.now += 5 * 60 * 1000;
  expect(await commit("Another message", approved)).toMatchObject({ status: "committed" });
});

test.each<[string, string, boolean]>([
  ["another file is staged", "add c.txt", false],
  ["the file is staged anew", "add b.txt", false],
  ["another branch is checked out", "switch -q -c other", false],
  ["only the index is written anew", "update-index --force-write-index", true],
  ["a file is noted that is to come", "add -N c.txt", true],
])("%s while the user is asked to approve a commit", async (_case, command, isGood) => {
  const project = gitProject();
  project.write({ "b.txt": "b" });
  project.git("add", "b.txt");
  project.write({ "b.txt": "later", "c.txt": "c" });
  const hook = "#!/bin/sh\necho formatted > b.txt\ngit add b.txt\n";
  writeFileSync(join(project.root, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
  const { commit } = commitsOf(project, "ask");
  const { approvalId } = await commit("Begin");
  project.git(...command.split(" "));
  const outcome = await commit("Begin", { approvalId });
  if (isGood) expect(outcome).toMatchObject({ status: "committed" });
  else {
    expect(outcome).toEqual({
      status: "blocked",
      message:
        "The branch or the staged content changed since you were asked. Check them, then commit again.",
    });
    const again = await commit("Begin");
    const { status } = await commit("Begin", { approvalId: again.approvalId });
    expect(status).toBe("committed");
  }
  expect(project.git("show", "HEAD:b.txt")).toBe("formatted\n");
});

test("without a branch an approval holds for the commit that was checked out", async () => {
  const project = gitProject();
  project.commit({ "a.txt": "1" }, "First");
  project.commit({ "a.txt": "2" }, "Second");
  project.git("switch", "-q", "--detach");
  project.write({ "b.txt": "b" });
  project.git("add", "b.txt");
  const { commit, subjects } = commitsOf(project, "ask");
  const { approvalId } = await commit("Third");
  project.git("switch", "-q", "--detach", "HEAD~");
  expect(await commit("Third", { approvalId })).toMatchObject({ status: "blocked" });
  const again = await commit("Third");
  await commit("Third", { approvalId: again.approvalId });
  expect(subjects()).toEqual(["Third", "First"]);
});

test("a type change is looked at too, and what was reviewed while staging isn't asked again", async () => {
  const project = gitProject();
  project.commit({ target: "x", "b.txt": "b" });
  project.git("rm", "-q", "--cached", "b.txt");
  project.git("update-index", "--add", "--cacheinfo", `120000,${blobOf("b.txt")},b.txt`);
  project.git("commit", "-q", "-m", "A link");
  project.write({ "b.txt": secret });
  project.git("add", "b.txt");
  const { commit, authorizations } = commitsOf(project);
  expect(await commit("No link")).toMatchObject({ reason: "safeguard-review" });
  const scope = { pageId: 1, projectId: project.id, root: project.root };
  authorizations.record(scope, [{ path: "b.txt", oid: project.git("rev-parse", ":b.txt").trim() }]);
  expect(await commit("No link")).toMatchObject({ status: "committed" });

  function blobOf(path: string) {
    return project.git("hash-object", path).trim();
  }
});

test("a file that is too large to be looked at isn't committed", async () => {
  const project = gitProject();
  project.write({ "a.txt": "a", "large.txt": Buffer.alloc(8 * 1024 * 1024 + 1, 97) });
  project.git("add", "-A");
  const { commit, state } = commitsOf(project);
  expect(await commit("Begin")).toMatchObject({
    status: "blocked",
    message: expect.stringContaining("large.txt. Commit it in a terminal."),
  });
  state.safeguard = false;
  expect(await commit("Begin")).toMatchObject({ status: "committed" });
});

test("many files are committed at once while others change", async () => {
  const project = gitProject();
  const names = Array.from({ length: 300 }, (_, index) => `folder/file ${index}.txt`);
  project.write(Object.fromEntries(names.map((name) => [name, "x".repeat(50_000)])));
  project.git("add", "-A");
  const timer = setInterval(() => project.write({ "folder/file 7.txt": `${Date.now()}` }), 20);
  const outcome = await commitsOf(project).commit("Begin");
  clearInterval(timer);
  expect(outcome).toMatchObject({ status: "committed" });
  expect(project.git("ls-tree", "-r", "--name-only", "HEAD").trim().split("\n")).toHaveLength(300);
});

test.each([
  ["pre-commit", { status: "failed", message: "Git commit was cancelled." }, ["a.txt"]],
  ["post-commit", { status: "committed", message: "Committed staged changes." }, []],
])("cancelling ends a %s hook that hangs", async (hook, answer, staged) => {
  const project = gitProject();
  project.commit({ "a.txt": "a" });
  project.write({ "a.txt": "b" });
  project.git("add", "-A");
  const begun = join(project.home, "begun");
  const script = `#!/bin/sh\ntouch '${begun}'\nsleep 60\n`;
  writeFileSync(join(project.root, ".git/hooks", hook), script, { mode: 0o755 });
  const { commit, controller } = commitsOf(project);
  const outcome = commit("Go on");
  await expect.poll(() => existsSync(begun)).toBe(true);
  controller.abort();
  expect(await outcome).toEqual(answer);
  expect(project.staged()).toEqual(staged);
  // Nothing is left that would keep the next one out.
  project.git("-c", "core.hooksPath=/dev/null", "commit", "-q", "--allow-empty", "-m", "Next");
});

/*
 * Takes one linked worktree of a real repository through a chain of git commands and edits of its
 * ".git" entry, and notes after which steps a change was told. Every step is followed by
 * lookAgain, which forgets the folder, and by check, which compares states. The steps build on one
 * another, so their order matters.
 */
import { appendFileSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { gitProject } from "../../test/git-project";
import { createGitElsewhere } from "./git-elsewhere";

test("tells each step that git takes in a linked worktree", async () => {
  const project = gitProject();
  project.commit({ "a.txt": "a" });
  const worktree = join(project.home, "worktree");
  project.git("worktree", "add", "-q", worktree);
  writeFileSync(join(worktree, "b.txt"), "b");
  const git = (command: string) => () => project.git("-C", worktree, ...command.split(" "));
  const folder = git("rev-parse --absolute-git-dir")().trim();
  const gitFile = join(worktree, ".git");
  // Seen from the worktree this names "nowhere" beside it, where no folder stands, so there are no
  // time stamps left to match the earlier ones.
  const gone = () => writeFileSync(gitFile, "gitdir: ../nowhere\n");
  const linked = () => {
    renameSync(gitFile, join(project.home, "old"));
    symlinkSync(folder, gitFile);
  };

  let told = 0;
  const { check, lookAgain } = createGitElsewhere((path) => {
    if (path === gitFile) told += 1;
  });
  // The first check has no earlier state to compare with: it tells nothing and sets the starting
  // point.
  await check(worktree);
  const steps = {
    nothing: () => undefined,
    stage: git("add b.txt"),
    switch: git("switch -q -c other"),
    commit: git("commit -q -m Go"),
    "take back": git("reset -q --soft HEAD~"),
    "a line in the log": () => appendFileSync(join(folder, "logs/HEAD"), "x"),
    "a file that names nothing": gone,
    "a link": linked,
    "stage by the link": git("reset -q"),
  };
  const seen: string[] = [];
  for (const [name, step] of Object.entries(steps)) {
    const before = told;
    // File systems stamp with a clock that moves in steps.
    await wait(20);
    step();
    lookAgain(gitFile);
    await check(worktree);
    if (told > before) seen.push(name);
  }
  // The first step, "nothing", must be missing here: a check without a change stays silent.
  expect(seen).toEqual(Object.keys(steps).slice(1));
});

/*
 * Checks the words of the Git panel: row labels, the split into sections, branch and repository
 * names, what stands in the way of a commit, and the texts after staging or a failure.
 */
import { expect, test } from "vitest";
import type { GitStatusEntry } from "../../common/git-status";
import {
  commitObstacle,
  gitBranchDisplay,
  gitProductMessage,
  gitRepositoryDisplay,
  gitStatusRowLabel,
  gitStatusSections,
  stageNotice,
} from "./git-texts";

/**
 * Derives staged and unstaged from the two letters, where a dot means no change: ".M" is unstaged
 * only, "MM" is both. The path is the code itself, which keeps entries apart.
 */
const entry = (xy: string, more: Partial<GitStatusEntry> = {}): GitStatusEntry => ({
  path: xy,
  xy,
  kind: "ordinary",
  renameFrom: null,
  untracked: false,
  conflict: false,
  staged: xy[0] !== ".",
  unstaged: xy[1] !== ".",
  ...more,
});

// Where letters compete, the order counts: a rename wins over "D", "D" wins over "A", and "A" wins
// over "M".
test.each([
  [entry("UU", { kind: "unmerged" }), "conflict"],
  [entry("??", { kind: "untracked" }), "untracked"],
  [entry("RD", { kind: "rename" }), "renamed"],
  [entry("AD"), "deleted"],
  [entry("AM"), "added"],
  [entry(".M"), "modified"],
  [entry(".T"), "changed"],
])("$xy reads %s", (changed, label) => {
  expect(gitStatusRowLabel(changed)).toBe(label);
});

// The helper marks "AA" as staged and unstaged too, yet as a conflict it stands in no other list.
test("a file that is changed in both places stands in both lists", () => {
  const both = entry("MM");
  const conflict = entry("AA", { conflict: true });
  expect(gitStatusSections([both, conflict])).toEqual({
    changes: [both],
    staged: [both],
    conflicts: [conflict],
  });
});

test("names branches, and how far they are from the other side", () => {
  expect(["main", "(detached)", ""].map(gitBranchDisplay)).toEqual([
    "✓ main",
    "Detached HEAD",
    "No branch",
  ]);
  // The last two numbers are shown in reverse: 1 and 2 give ↓2 before ↑1, and two zeros give the
  // tick.
  expect(gitRepositoryDisplay("shop", 0, 0)).toBe("shop      ✓");
  expect(gitRepositoryDisplay("shop", 1, 2)).toBe("shop      ↓2 · ↑1");
});

// In the later cases more than one obstacle holds, and only the first is told. A message of blanks
// counts as empty.
test("says what keeps from committing, the first thing first", () => {
  const ready = { hasRepository: true, isReady: true, message: "Say it" };
  expect(commitObstacle(ready)).toBe("");
  expect(commitObstacle({ ...ready, message: " " })).toBe("Enter a commit message to commit.");
  expect(commitObstacle({ ...ready, isReady: false, message: "" })).toBe(
    "Stage at least one file to commit.",
  );
  expect(commitObstacle({ ...ready, hasRepository: false, isReady: false })).toBe(
    "Open a Git repository to commit.",
  );
});

// Of three skipped files the flagged one is left to the review, so the heading counts 2. With only
// flagged files there is no notice at all.
test("tells nothing of files that the review tells of", () => {
  const result = { status: "partial", message: "", done: 0 } as const;
  const flagged = { path: "keys.txt", reason: "secret-safeguard" } as const;
  expect(stageNotice({ ...result, skipped: [flagged] })).toBeUndefined();
  const failed = ["a", "b"].map((path) => ({ path, reason: "git-failed" as const }));
  expect(stageNotice({ ...result, skipped: [flagged, ...failed] })).toMatchObject({
    done: "Nothing was staged.",
    items: { length: 2 },
    heading: "2 changes were not staged and are still in Changes.",
  });
});

// A cancelled action gives no text, and an unknown failure a general one that does not show the
// path from the system's message.
test.each([
  ["Cancelled", ""],
  ["Tool failed", "Git commit failed."],
  ["Repository is outside the project", "This folder is not a Git repository"],
  ["EACCES: permission denied, open '/home/me/x'", "The action could not be completed."],
])("%s becomes %j", (message, text) => {
  // Electron puts such a prefix before errors that come from the main process, so the texts must
  // be found behind it.
  const failure = `Error invoking remote method 'vantor:git:commit': Error: ${message}`;
  expect(gitProductMessage(new Error(failure), "commit")).toBe(text);
});

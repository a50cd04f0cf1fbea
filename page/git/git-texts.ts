import type { GitActionResult, GitSkippedPath, GitSkipReason } from "../../common/git-actions";
import type { GitStatusEntry } from "../../common/git-status";
import { safeProductMessage } from "../shell/error-texts";
import { userText } from "../shell/user-text";

type GitRequestKind = "status" | "diff" | "commit";

const NO_REPOSITORY = "This folder is not a Git repository";
const NOT_AVAILABLE = "This item is not available.";
const FAILED = {
  status: "Git status could not be read.",
  diff: "This diff is unavailable.",
  commit: "Git commit failed.",
} as const;
const FAILURES = new Set(["Git failed", "Git status could not be read", "Tool failed"]);
const TEXTS = new Map([
  ["Cancelled", ""],
  ["Git is unavailable", "Git is unavailable"],
  ["Not a repository", NO_REPOSITORY],
  ["Repository is outside the project", NO_REPOSITORY],
  ["Diff is too large", "This diff is too large to show."],
  ["Unknown project", NOT_AVAILABLE],
  ["Rejected path", NOT_AVAILABLE],
  ["Rejected git request", NOT_AVAILABLE],
]);

/** What the user reads of a request that failed: nothing when it was cancelled. */
export function gitProductMessage(failure: unknown, kind: GitRequestKind): string {
  const message = userText(failure);
  return FAILURES.has(message) ? FAILED[kind] : (TEXTS.get(message) ?? safeProductMessage(message));
}

export interface GitSections {
  changes: GitStatusEntry[];
  staged: GitStatusEntry[];
  conflicts: GitStatusEntry[];
}

/** A file with changes both in the index and in the working tree stands in two of them. */
export function gitStatusSections(entries: readonly GitStatusEntry[]): GitSections {
  const settled = entries.filter(({ conflict }) => !conflict);
  return {
    changes: settled.filter(({ unstaged, untracked }) => unstaged || untracked),
    staged: settled.filter(({ staged }) => staged),
    conflicts: entries.filter(({ conflict }) => conflict),
  };
}

type GitRowLabel =
  "conflict" | "untracked" | "renamed" | "deleted" | "added" | "modified" | "changed";

export function gitStatusRowLabel(entry: GitStatusEntry): GitRowLabel {
  if (entry.conflict || entry.kind === "unmerged") return "conflict";
  if (entry.untracked || entry.kind === "untracked") return "untracked";
  if (entry.kind === "rename") return "renamed";
  if (entry.xy.includes("D")) return "deleted";
  if (entry.xy.includes("A")) return "added";
  return entry.xy.includes("M") ? "modified" : "changed";
}

export function gitBranchDisplay(branch: string): string {
  if (branch === "") return "No branch";
  return branch === "(detached)" ? "Detached HEAD" : `✓ ${branch}`;
}

export function gitRepositoryDisplay(name: string, ahead: number, behind: number): string {
  const distance = [behind > 0 && `↓${behind}`, ahead > 0 && `↑${ahead}`].filter(Boolean);
  return `${name}      ${distance.join(" · ") || "✓"}`;
}

interface CommitState {
  hasRepository: boolean;
  /** Something is staged, or a merge waits for its commit. */
  isReady: boolean;
  message: string;
}

/** Why nothing can be committed at the moment; empty when it can. */
export function commitObstacle({ hasRepository, isReady, message }: CommitState): string {
  if (!hasRepository) return "Open a Git repository to commit.";
  if (!isReady) return "Stage at least one file to commit.";
  return message.trim() === "" ? "Enter a commit message to commit." : "";
}

/** Of what Stage All has done where it left something out. */
export function stageDoneLine({ done }: GitActionResult): string {
  if (done === undefined) return "";
  return done === 0 ? "Nothing was staged." : `Staged ${changes(done)}.`;
}

/** Files that the user can review, and so are told of in the review. */
const REVIEWABLE: readonly GitSkipReason[] = ["secret-safeguard", "changed-since-review"];

const SKIPPED_REASONS: Partial<Record<GitSkipReason, string>> = {
  "unsafe-path":
    "Not a plain file inside this project (for example a symbolic link, a path outside the project, or a file too large to check). Vantor does not stage it.",
  "too-large": "Too large for Secret Safeguard to look at. Stage and commit it in a terminal.",
  "left-out":
    "Git leaves this file out, as it does outside of a sparse checkout. Stage it in a terminal.",
  "git-failed": "Git did not stage this file. Check the repository state, then try again.",
};

/** As many as the list of changes shows. */
const MAX_LISTED = 1000;

export interface StageNotice {
  done: string;
  heading: string;
  items: { path: string; reason: string }[];
}

/** Which files were left out for good; nothing when there are none. */
export function stageNotice(result: GitActionResult): StageNotice | undefined {
  const isLeftOut = ({ reason }: GitSkippedPath) => !REVIEWABLE.includes(reason);
  const leftOut = result.skipped?.filter(isLeftOut) ?? [];
  if (leftOut.length === 0) return undefined;
  const were = leftOut.length === 1 ? "was not staged and is" : "were not staged and are";
  const items = leftOut
    .slice(0, MAX_LISTED)
    .map(({ path, reason }) => ({ path, reason: SKIPPED_REASONS[reason] ?? "" }));
  return {
    done: stageDoneLine(result),
    heading: `${changes(leftOut.length)} ${were} still in Changes.`,
    items,
  };
}

const changes = (count: number) => `${count} ${count === 1 ? "change" : "changes"}`;

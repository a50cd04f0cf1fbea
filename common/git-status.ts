/** One changed path of a repository, as `git status` reports it. */
export interface GitStatusEntry {
  /** Slash path below the project. */
  path: string;
  kind: "ordinary" | "rename" | "unmerged" | "untracked";
  /** Index and work tree: "." for unchanged, "??" for untracked. */
  xy: string;
  staged: boolean;
  unstaged: boolean;
  untracked: boolean;
  conflict: boolean;
  /** The path that a renamed file had before. */
  renameFrom: string | null;
}

export interface GitLineTotals {
  additions: number;
  deletions: number;
}

export type GitStatusResult =
  | { available: false }
  /** The project's folder is not the top of a working tree. */
  | { available: true; repository: false }
  | ({ available: true; repository: true } & GitWorkingTree);

/** The totals are missing when they can't be worked out, and when the list is cut. */
export interface GitWorkingTree extends Partial<GitLineTotals> {
  /** "(detached)" without a branch, as git says it. */
  branch: string;
  /** Commits that only this branch has, and those that only its upstream has. */
  ahead: number;
  behind: number;
  entries: GitStatusEntry[];
  /** There are more changes than entries. */
  truncated: boolean;
  /** A merge or a cherry-pick waits for its commit, which may change nothing. */
  isMerging?: boolean;
}

export interface GitDiffRequest {
  projectId: string;
  relativePath: string;
  /** The index against the last commit; otherwise the working tree against the index. */
  staged: boolean;
}

export type GitDiffResult = { binary: true } | { binary: false; text: string };

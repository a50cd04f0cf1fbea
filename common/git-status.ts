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
}

export interface GitLineTotals {
  additions: number;
  deletions: number;
}

import type { GitActionResult, GitSafeguardReview } from "../../common/git-actions";
import type { GitLineTotals, GitStatusEntry, GitStatusResult } from "../../common/git-status";
import type { CommitReviewSession, StagingReviewSession } from "../safeguard/reviews";
import type { AskGitApproval } from "./approval-dialog";
import type { StageNotice } from "./git-texts";

export interface GitReview {
  kind: "stage" | "commit";
  review: GitSafeguardReview;
}

/** What the user is told after an action, until they dismiss it or do something else. */
interface GitNotices {
  /** Why a commit was not made. */
  commitError?: string;
  leftOut?: StageNotice | undefined;
  review?: GitReview | undefined;
}

export interface GitPanelState {
  projects: readonly { id: string; name: string }[];
  /** The project of the panel; the focused one before any is chosen. */
  selectedId: string | null;
  shown: { projectId: string; status: GitStatusResult } | undefined;
  /** The user waits for a status. What is read after a change of the files keeps nobody waiting. */
  isRefreshing: boolean;
  /** The index is being changed, or a commit made. */
  isChanging: boolean;
  error: string;
  /** How the last change went, or that one is under way. */
  progress: string;
  notices: GitNotices & { projectId?: string };
}

export interface GitHooks {
  /** The focused project. */
  projectId(): string | null;
  onBack(): void;
  openFile(rootId: string, relativePath: string, line: number): unknown;
  showDiff(name: string, text: string): void;
  /** The half-typed commit message is another one. */
  onMessageChange(): void;
  onStatus(
    projectId: string,
    entries: readonly GitStatusEntry[] | null,
    totals: GitLineTotals | null,
  ): void;
  reviews: {
    openStagingReview(session: StagingReviewSession): void;
    openCommitReview(session: CommitReviewSession): void;
    closeStagingReview(): void;
  };
}

/** What the parts of the panel share. */
export interface GitPanel {
  state: GitPanelState;
  /** The only way in which the panel changes: it is drawn anew each time. */
  update(change: Partial<GitPanelState>): void;
  projectId(): string | null;
  /** False once the user has gone on to another project. */
  isCurrent(projectId: string): boolean;
  refresh(): Promise<void>;
  ask: AskGitApproval;
  hooks: GitHooks;
  commitMessage: {
    read(): string;
    /** Takes away what is committed now, unless the user has gone on to the next message. */
    clear(committed: string): void;
  };
}

/**
 * Sends a request, and once more with the approval that the policy may ask of the user. Nothing
 * when they decline, or when what they were asked about is no longer wanted.
 */
export async function withApproval(
  { ask }: GitPanel,
  request: {
    send(approvalId: string | null): Promise<GitActionResult>;
    dismiss(payload: { approvalId: string }): Promise<unknown>;
    isWanted(): boolean;
  },
): Promise<GitActionResult | undefined> {
  const first = await request.send(null);
  const { approvalId } = first;
  if (first.status !== "approval-required" || approvalId === undefined) return first;
  const isApproved = request.isWanted() && (await ask(first.message));
  if (isApproved && request.isWanted()) return request.send(approvalId);
  request.dismiss({ approvalId }).catch(() => undefined);
  return undefined;
}

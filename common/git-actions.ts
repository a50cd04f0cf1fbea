import type { SafeguardFinding } from "./safeguard-findings";

/** Files with what looks like credentials, which the user has to look at first. */
export interface GitSafeguardReview {
  reviewId: string;
  /** The project's folder. */
  root: string;
  findings: SafeguardFinding[];
}

export type GitSkipReason =
  | "unsafe-path"
  | "too-large"
  | "secret-safeguard"
  | "left-out"
  | "git-failed"
  | "changed-since-review";

export interface GitSkippedPath {
  path: string;
  reason: GitSkipReason;
}

/** What became of a change that the user asked for. */
export interface GitActionResult {
  status: "changed" | "partial" | "committed" | "ok" | "blocked" | "failed" | "approval-required";
  /** For the user. */
  message: string;
  /** For asking again once the user has approved: good for one attempt. */
  approvalId?: string;
  reason?: "nothing-staged" | "identity-missing" | "safeguard-review";
  /** How many paths were staged or unstaged. */
  done?: number;
  skipped?: GitSkippedPath[];
  /** Null when a scan has found nothing left to review. */
  review?: GitSafeguardReview | null;
}

export type GitIndexMutation = {
  projectId: string;
  approvalId: string | null;
} & (
  | { operation: "stage" | "unstage"; relativePath: string }
  | { operation: "stage-all" | "unstage-all"; relativePath: null }
);

export interface GitStageReviewedRequest {
  projectId: string;
  reviewId: string;
  relativePaths: string[];
  approvalId: string | null;
}

export interface GitReviewRequest {
  projectId: string;
  reviewId: string;
}

export interface GitCommitRequest {
  projectId: string;
  message: string;
  approvalId: string | null;
  /** The flagged files that the user has looked at and wants to commit all the same. */
  reviewId?: string | null;
}

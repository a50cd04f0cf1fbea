import type { SafeguardFinding } from "../../common/safeguard-findings";

/** Files that git holds back until the user has looked at them. */
export interface GitSafeguardReview {
  reviewId: string;
  /** The project's folder. */
  root: string;
  findings: SafeguardFinding[];
}

export interface ReviewStepOutcome {
  message: string;
  /** Missing when the review is over. */
  review?: GitSafeguardReview | undefined;
  /** Nothing was done: what the user has ticked stays. */
  unchanged?: boolean;
}

export interface StagingReviewSession {
  review: GitSafeguardReview;
  stage(paths: string[]): Promise<ReviewStepOutcome>;
  stageAll(): Promise<ReviewStepOutcome>;
  rescan(): Promise<ReviewStepOutcome>;
}

export interface CommitReviewSession {
  review: GitSafeguardReview;
  commit(): Promise<ReviewStepOutcome>;
}

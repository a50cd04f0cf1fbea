import type { GitSafeguardReview } from "../../common/git-actions";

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

/*
 * Types the channels for git status and diffs, for changes to the index and commits, and for
 * search. Index changes, reviewed staging, a refreshed review and a commit share
 * `GitActionResult`, so a page can handle their answers in one place.
 */
import type {
  GitActionResult,
  GitCommitRequest,
  GitIndexMutation,
  GitReviewRequest,
  GitStageReviewedRequest,
} from "../../common/git-actions";
import type { GitDiffRequest, GitDiffResult, GitStatusResult } from "../../common/git-status";
import type { SearchRequest, SearchResult } from "../../common/search";

/**
 * Git and search each have their own cancel, and neither takes an id, so a caller can't pick out a
 * single request to end.
 */
export interface GitRequests {
  "vantor:git:status": (request: { projectId: string }) => GitStatusResult;
  "vantor:git:diff": (request: GitDiffRequest) => GitDiffResult;
  /** Ends what this page has asked for. */
  "vantor:git:cancel": () => void;

  "vantor:git:index-mutate": (request: GitIndexMutation) => GitActionResult;
  "vantor:git:index-dismiss-approval": (request: { approvalId: string }) => void;
  "vantor:git:stage-reviewed": (request: GitStageReviewedRequest) => GitActionResult;
  "vantor:git:staging-review-refresh": (request: GitReviewRequest) => GitActionResult;

  "vantor:git:commit": (request: GitCommitRequest) => GitActionResult;
  /** Of an approval, or of a review. */
  "vantor:git:commit-dismiss-approval": (request: { approvalId: string }) => void;

  "vantor:search:run": (request: SearchRequest) => SearchResult;
  "vantor:search:cancel": () => void;
}

/*
 * Turns what a page sends for each git request into a typed value, or throws the refusal. A table
 * of field checks per request comes first. Where fields depend on each other, or a fault needs a
 * message of its own, a function runs the table and then judges the rest.
 */
import { containsAbsolutePath, hasTraversal } from "../../base/path-containment";
import { isBoolean, isRootId, isString, oneOf, orNull, textOf } from "../../common/checks";
import type {
  GitCommitRequest,
  GitIndexMutation,
  GitStageReviewedRequest,
} from "../../common/git-actions";
import { payload } from "../core/payload";

const REFUSAL = "Rejected git request";
const COMMIT_MESSAGE_LIMIT = 4096;
const MAX_REVIEWED_PATHS = 1000;

const projectId = [isRootId, "Unknown project"] as const;
const approvalId = orNull(textOf(0, 128));

/**
 * Stricter than the diff's check: "a/../b" fails here though it ends inside the project. Takes
 * unknown, so that the null path of a mutation fails like any bad path.
 */
const isGitPath = (value: unknown): value is string =>
  isString(value) &&
  value !== "" &&
  value !== "." &&
  !containsAbsolutePath(value) &&
  !hasTraversal(value);

export const parseStatusRequest = payload(REFUSAL, { projectId });

export const parseDiffRequest = payload(REFUSAL, {
  projectId,
  relativePath: [
    // A way up again is sorted out against the project's folder.
    (value: unknown): value is string =>
      isString(value) && value !== "" && value !== "." && !containsAbsolutePath(value),
    "Rejected path",
  ],
  staged: isBoolean,
});

const parseMutation = payload(REFUSAL, {
  projectId,
  operation: oneOf(["stage", "unstage", "stage-all", "unstage-all"] as const),
  relativePath: orNull(isString),
  approvalId,
});

export function parseIndexMutation(value: unknown): GitIndexMutation {
  const request = parseMutation(value);
  // The path's rule hangs on the operation, which checks of single fields can't express:
  // "stage-all" needs null, "stage" needs a path. The cast below rests on these two checks.
  const isForAll = request.operation.endsWith("-all");
  if (isForAll && request.relativePath !== null) throw new Error(REFUSAL);
  if (!isForAll && !isGitPath(request.relativePath)) throw new Error("Rejected path");
  return request as GitIndexMutation;
}

const parseReviewed = payload(REFUSAL, {
  projectId,
  reviewId: isRootId,
  // Elements stay unknown here, so that a wrong count fails with the general refusal and a bad
  // path later with its own message.
  relativePaths: (value: unknown): value is unknown[] =>
    Array.isArray(value) && value.length > 0 && value.length <= MAX_REVIEWED_PATHS,
  approvalId,
});

export function parseStageReviewed(value: unknown): GitStageReviewedRequest {
  const request = parseReviewed(value);
  const { relativePaths } = request;
  if (!relativePaths.every(isGitPath)) throw new Error("Rejected path");
  return { ...request, relativePaths };
}

export const parseReviewRefresh = payload(REFUSAL, { projectId, reviewId: isRootId });

/**
 * The message has no upper bound here, because the limit counts what is left after trimming: 4096
 * letters and a line end pass, 4097 letters don't.
 */
const parseCommitFields = payload(
  REFUSAL,
  { projectId, message: textOf(0, Number.POSITIVE_INFINITY), approvalId },
  { reviewId: orNull(isRootId) },
);

/** The message without the space around it, which is also what git gets. */
export function parseCommit(value: unknown): GitCommitRequest {
  const request = parseCommitFields(value);
  const message = request.message.trim();
  if (message === "") throw new Error("Enter a commit message.");
  if (message.length > COMMIT_MESSAGE_LIMIT) throw new Error("The commit message is too long.");
  return { ...request, message };
}

export const parseDismissal = payload(REFUSAL, { approvalId: isString });

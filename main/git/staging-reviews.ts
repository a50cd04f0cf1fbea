import type { GitSafeguardReview } from "../../common/git-actions";
import type { FlaggedFile } from "./file-inspection";
import { createPageRecords } from "./page-records";
import type { AuthorizationScope } from "./staged-authorizations";

const REVIEW_LIFETIME_MS = 30 * 60 * 1000;
const REVIEW_FILE_LIMIT = 1000;

export type StagingReviews = ReturnType<typeof createStagingReviews>;

/** Files that were not staged until the user has looked at them, by the hash of what was scanned. */
export function createStagingReviews(now?: () => number) {
  const reviews = createPageRecords<{ root: string; files: ReadonlyMap<string, string> }>(
    REVIEW_LIFETIME_MS,
    now,
  );

  return {
    /** In place of the project's last one; without files there is none. */
    put(
      scope: AuthorizationScope,
      flagged: readonly FlaggedFile[],
    ): GitSafeguardReview | undefined {
      const { root } = scope;
      reviews.clear(scope);
      const held = flagged.slice(0, REVIEW_FILE_LIMIT);
      if (held.length === 0) return undefined;
      const files = new Map(held.map(({ path, hash }) => [path, hash]));
      const reviewId = reviews.put(scope, { root, files });
      return { reviewId, root, findings: held.flatMap(({ findings }) => findings) };
    },
    find(reviewId: string, scope: AuthorizationScope): ReadonlyMap<string, string> | undefined {
      const review = reviews.find(reviewId, scope);
      return review?.root === scope.root ? review.files : undefined;
    },
    clearPage: reviews.clearPage,
  };
}

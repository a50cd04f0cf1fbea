/*
 * Stages files that a scan has flagged, after the user has chosen them from a review, and scans a
 * review again on request. A review holds, for each path, the hash of what was scanned. That hash
 * is compared before git runs and once more afterwards, and a file that changed in between is
 * unstaged. Staged contents with the same findings as before are recorded for the commit. What is
 * still flagged goes into a new review, which takes the place of the old one, so the old id stops
 * working.
 */
import type {
  GitActionResult,
  GitReviewRequest,
  GitSkippedPath,
  GitStageReviewedRequest,
} from "../../common/git-actions";
import {
  type FlaggedFile,
  findingKeys,
  findingsOf,
  flaggedFile,
  hashOf,
  inspectFile,
} from "./file-inspection";
import {
  type ChangeGuard,
  type GitCaller,
  type GitChangeInput,
  refuse,
  refuseWhenLocked,
} from "./guarded-change";
import { changeIndex, changeIndexInChunks, indexQuestion } from "./index-changes";
import { jailGitPath, projectFolder, type Repository, uncancelled } from "./repository";
import { readBlobs, stagedBlobs } from "./staged-blobs";
import type { StagingReviews } from "./staging-reviews";

const REVIEW_GONE = "This review is no longer valid. Run Stage All again.";

/** Stages files that were flagged, once the user has looked at them: exactly as they were then. */
export function createReviewedStaging(
  { authorizations, loadProjects }: GitChangeInput,
  { guard }: ChangeGuard,
  reviews: StagingReviews,
) {
  function stageReviewed(
    request: GitStageReviewedRequest,
    caller: GitCaller,
  ): Promise<GitActionResult> {
    return guard(request, caller, async ({ repository, scope, requireApproval }) => {
      const { reviewId } = request;
      const { root } = repository;
      const reviewed = reviews.find(reviewId, scope);
      if (!reviewed) return refuse("blocked", REVIEW_GONE);
      // A path named twice counts once, or the numbers in the messages would be too high. A single
      // path from outside the review ends the request before git touches the index.
      const chosen = [...new Set(request.relativePaths)];
      if (!chosen.every((path) => reviewed.has(path))) {
        refuse("blocked", "A selected file was not part of this review. Nothing was staged.");
      }
      // Sorted, so that the same selection in another order gives the same key: "b.txt, a.txt" and
      // "a.txt, b.txt" are one request. The review's id is part of it, so the key differs for a
      // newer review.
      requireApproval(
        JSON.stringify([reviewId, ...chosen.toSorted()]),
        indexQuestion("stage", `${files(chosen.length)} that Dozo Zodod flagged`, repository),
      );

      const skipped: GitSkippedPath[] = [];
      /** The chosen files that are still what was reviewed, with what was found in them. */
      const keys = new Map<string, string>();
      for (const path of chosen) {
        const file = await readAgain(root, path);
        if (file === "unsafe") skipped.push({ path, reason: "unsafe-path" });
        else if (!file || hashOf(file) !== reviewed.get(path)) {
          // A file that is gone ends up here too, since nothing is left to compare with the
          // reviewed hash.
          skipped.push({ path, reason: "changed-since-review" });
        } else keys.set(path, findingKeys(findingsOf(path, file)));
      }

      const change = await changeIndexInChunks(repository, "stage", [...keys.keys()]);
      const { done, leftOut, failed } = change;
      skipped.push(...leftOut.map((path) => ({ path, reason: "left-out" as const })));
      skipped.push(...failed.map((path) => ({ path, reason: "git-failed" as const })));
      const staged: string[] = [];
      // Files of a stopped run count too: git may have been done by then.
      for (const path of keys.keys()) {
        const isDone = done.includes(path);
        const file = await readAgain(root, path);
        if (file && file !== "unsafe" && hashOf(file) === reviewed.get(path)) {
          if (isDone) staged.push(path);
          continue;
        }
        // It changed while git read it: what is staged may be something that nobody has seen.
        if (isDone) skipped.push({ path, reason: "changed-since-review" });
        // Also done for a path that git didn't report as done, since a stopped run may have added
        // it already. The repository is passed without the request's cancellation, or an aborted
        // request would leave the unseen content staged.
        await changeIndex(uncancelled(repository), "unstage", [path]);
      }

      authorizations.record(scope, await unchangedBlobs(repository, staged, keys));
      const left = [...reviewed.keys()].filter((path) => !staged.includes(path));
      // Whatever remains of the review is scanned, also files that weren't chosen. Storing the
      // result drops the old review, so the new one has to go out even with the answer about a
      // lock.
      const review = reviews.put(scope, await scanAgain(root, left));
      const next = review && { review };
      if (done.length === 0 && failed.length > 0) await refuseWhenLocked(repository, next);
      const outcome = stagingOutcome(staged.length, skipped);
      return { ...outcome, done: staged.length, ...next };
    });
  }

  /** Looks at the files of a review once more. Nothing but the files is asked. */
  async function refreshReview(
    { projectId, reviewId }: GitReviewRequest,
    pageId: number,
  ): Promise<GitActionResult> {
    const root = await projectFolder(await loadProjects(), projectId);
    const scope = { pageId, projectId, root };
    const reviewed = reviews.find(reviewId, scope);
    if (!reviewed) return { status: "failed", message: REVIEW_GONE };
    const flagged = await scanAgain(root, [...reviewed.keys()]);
    const dropped = reviewed.size - flagged.length;
    const need = dropped === 1 ? "needs" : "need";
    const gone = ` ${files(dropped)} no longer ${need} review or can no longer be reviewed.`;
    return {
      status: "ok",
      message: `Scanned again.${dropped > 0 ? gone : ""}`,
      review: reviews.put(scope, flagged) ?? null,
    };
  }

  return { stageReviewed, refreshReview };
}

/** Nothing when the file is gone. */
async function readAgain(root: string, path: string): Promise<Buffer | "unsafe" | undefined> {
  // A path that resolves to another one, or that the check rejects, counts as unsafe, and its
  // content isn't inspected.
  const isJailed = await jailGitPath(root, path).then(
    (jailed) => jailed === path,
    () => false,
  );
  const file = isJailed ? await inspectFile(root, path, true) : { kind: "unsafe" as const };
  if (file.kind === "missing") return undefined;
  // A Buffer without bytes is truthy, so an empty file is still returned as content. Whatever
  // comes without a body counts as unsafe.
  return file.kind === "file" && file.body ? file.body : "unsafe";
}

async function scanAgain(root: string, paths: readonly string[]): Promise<FlaggedFile[]> {
  const flagged: FlaggedFile[] = [];
  for (const path of paths) {
    const file = await readAgain(root, path);
    const found = file && file !== "unsafe" && flaggedFile(path, file);
    if (found) flagged.push(found);
  }
  return flagged;
}

/** What git has stored of the files, where the same is found in it as was reviewed. */
async function unchangedBlobs(
  repository: Repository,
  paths: readonly string[],
  keys: ReadonlyMap<string, string>,
) {
  const blobs = await stagedBlobs(repository, paths);
  const unchanged: typeof blobs = [];
  for await (const { path, oid, body } of readBlobs(repository, blobs)) {
    // Findings are compared and not hashes, because git may store other bytes than the file has,
    // such as converted line ends. A blob that comes without a body isn't recorded, so the commit
    // doesn't take it for reviewed.
    if (body && findingKeys(findingsOf(path, body)) === keys.get(path))
      unchanged.push({ path, oid });
  }
  return unchanged;
}

/**
 * Anything skipped makes the answer partial, or failed or blocked when no file was staged. One
 * git-failed among the skipped is enough for failed; otherwise it is blocked.
 */
function stagingOutcome(done: number, skipped: GitSkippedPath[]): GitActionResult {
  if (skipped.length === 0) {
    return { status: "changed", message: `Staged ${files(done)} after review.` };
  }
  const changed = skipped.filter(({ reason }) => reason === "changed-since-review").length;
  const need = changed === 1 ? "needs" : "need";
  const tail =
    changed > 0 ? ` ${files(changed)} changed since review and ${need} a new review.` : "";
  if (done > 0) {
    const message = `Staged ${files(done)} after review. ${files(skipped.length)} not staged.`;
    return { status: "partial", message: message + tail, skipped };
  }
  return skipped.some(({ reason }) => reason === "git-failed")
    ? { status: "failed", message: `Git stage failed. Nothing was staged.${tail}`, skipped }
    : { status: "blocked", message: `Nothing was staged.${tail}`, skipped };
}

const files = (count: number) => `${count} ${count === 1 ? "file" : "files"}`;

/*
 * Takes files flagged for possible secrets from a notice to being staged or committed. `open`
 * passes the review and its step functions to the panel's hooks, and each step resolves to a
 * message, along with the review that is to go on, if there is one. Steps read the review afresh
 * from `state.notices` through `current`, so one that was dismissed, or belongs to a project no
 * longer current, ends there. `stage` and `commit` hold `isChanging` while Git works and release
 * it in `finally`. After waiting for Git, a step checks the project again before it touches the
 * notices.
 */
import type { GitSafeguardReview } from "../../common/git-actions";
import type { ReviewStepOutcome } from "../safeguard/reviews";
import { type GitPanel, type GitReview, withApproval } from "./git-panel";
import { gitProductMessage, stageDoneLine, stageNotice } from "./git-texts";

const STAGING_GONE = "This review is no longer available. Run Stage All again.";
const COMMIT_GONE = "This review is no longer available. Press Commit again.";
const BUSY = "Git is busy. Try again in a moment.";
const NOTHING_STAGED = "Nothing was staged.";
const NOTHING_COMMITTED = "Nothing was committed.";

export type SecretReviews = ReturnType<typeof createSecretReviews>;

/** Files that look as if they held credentials: the user looks at them, and stages or commits them. */
export function createSecretReviews(panel: GitPanel) {
  // `state` is read through this one reference for as long as the reviews live, so `update` has to
  // change that object in place for the steps to see it.
  const { state, update, hooks } = panel;

  /** The review of this kind that the panel still tells of. */
  function current(kind: GitReview["kind"]) {
    // Gives undefined when the notice has no project, holds the other kind of review, or belongs
    // to a project that is not current.
    const { projectId, review } = state.notices;
    const isHere = projectId !== undefined && review?.kind === kind && panel.isCurrent(projectId);
    return isHere ? { projectId, review: review.review } : undefined;
  }

  const isBusy = () => state.isChanging || state.isRefreshing;

  function showNext(
    projectId: string,
    kind: GitReview["kind"],
    review: GitSafeguardReview | null | undefined,
  ) {
    // Null and undefined both remove the review. The other notices are kept by the spread below,
    // so the list of files left out can stand beside it.
    const next = review ? { kind, review } : undefined;
    update({ notices: { ...state.notices, projectId, review: next } });
  }

  async function stage(relativePaths: string[]): Promise<ReviewStepOutcome> {
    const session = current("stage");
    if (!session) return { message: STAGING_GONE };
    const { projectId, review } = session;
    // Nothing is awaited between this test and setting `isChanging`, so a second press cannot slip
    // through. The review is returned with the message, which lets the user try again.
    if (isBusy()) return { message: BUSY, review };
    update({ error: "", isChanging: true, progress: "Staging…" });
    try {
      const { reviewId } = review;
      const result = await withApproval(panel, {
        send: (approvalId) =>
          vantor.git.stageReviewed({ projectId, reviewId, relativePaths, approvalId }),
        dismiss: vantor.git.dismissIndexApproval,
        isWanted: () => panel.isCurrent(projectId),
      });
      // No result, or one that still asks for approval, means that nothing was staged, so the same
      // review goes on.
      if (!result || result.status === "approval-required") {
        update({ progress: "" });
        return { message: NOTHING_STAGED, review };
      }
      const next = result.review ?? undefined;
      if (panel.isCurrent(projectId)) {
        // Leaves out the old review on purpose. `showNext` must come after this update, as it adds
        // the next review to these notices; the other way round the update would erase it.
        const notices = { projectId, leftOut: stageNotice(result) };
        update({ progress: stageDoneLine(result), notices });
        showNext(projectId, "stage", next);
        // Not awaited, so the outcome is returned without waiting for the new status.
        if (result.status === "changed" || result.status === "partial") void panel.refresh();
      }
      return { message: result.message, review: next };
    } catch {
      update({ progress: "" });
      return { message: "Could not complete that. Nothing was staged.", review };
    } finally {
      update({ isChanging: false });
    }
  }

  async function stageAll(): Promise<ReviewStepOutcome> {
    const session = current("stage");
    if (!session) return { message: STAGING_GONE };
    const { review } = session;
    const paths = flaggedPaths(review);
    const count = paths.length;
    // The words must agree in number: 1 gives "1 file", "it", "it is", and 3 gives "3 files",
    // "them", "they are".
    const [files, them, are] =
      count === 1 ? ["1 file", "it", "it is"] : [`${count} files`, "them", "they are"];
    const isMeant = await panel.ask(
      `Dozo Zodod flagged ${files} for possible secrets. Staging ${them} may expose sensitive content if ${are} committed later. Nothing is committed or pushed.`,
      {
        title: "Stage all flagged files?",
        accept: count === 1 ? "Stage 1 file" : `Stage all ${files}`,
      },
    );
    // `stage` looks up the review again, so one that went away while the question was open ends
    // with the message that it is gone.
    return isMeant ? stage(paths) : { message: NOTHING_STAGED, review, unchanged: true };
  }

  async function rescan(): Promise<ReviewStepOutcome> {
    const session = current("stage");
    if (!session) return { message: STAGING_GONE };
    const { projectId, review } = session;
    const { reviewId } = review;
    const result = await vantor.git.refreshStagingReview({ projectId, reviewId });
    // A failed scan says nothing about the files, so the review from before stays open.
    if (result.status === "failed") return { message: result.message, review };
    const next = result.review ?? undefined;
    if (panel.isCurrent(projectId)) {
      showNext(projectId, "stage", next);
      // With no review left there is no notice to carry the outcome, so the message goes to the
      // panel's progress line.
      if (!next) update({ progress: result.message });
    }
    return { message: result.message, review: next };
  }

  async function commit(): Promise<ReviewStepOutcome> {
    const session = current("commit");
    if (!session) return { message: COMMIT_GONE };
    const { projectId, review } = session;
    if (isBusy()) return { message: BUSY, review };
    // Read once, before the question: the text that is sent is the one that stood there then, even
    // if the field is edited meanwhile.
    const message = panel.commitMessage.read();
    const unchanged = (text: string) => ({ message: text, review, unchanged: true });
    if (message === "") return unchanged("Enter a commit message first.");
    // Counts files, not findings: two findings in one file make 1.
    const count = flaggedPaths(review).length;
    const isMeant = await panel.ask(
      `Commit the staged files in ${repositoryName(review)}, including ${count} that Dozo Zodod flagged for possible secrets? Committing may keep sensitive content in Git history permanently. Nothing is pushed.`,
      {
        title: "Commit flagged files?",
        accept: count === 1 ? "Commit 1 flagged file" : `Commit with ${count} flagged files`,
      },
    );
    if (!isMeant) return unchanged(NOTHING_COMMITTED);

    update({ error: "", isChanging: true, progress: "Committing…" });
    try {
      const { reviewId } = review;
      const result = await withApproval(panel, {
        send: (approvalId) => vantor.git.commit({ projectId, message, approvalId, reviewId }),
        dismiss: vantor.git.dismissApproval,
        isWanted: () => panel.isCurrent(projectId),
      });
      if (!result) {
        update({ progress: "" });
        return unchanged(NOTHING_COMMITTED);
      }
      // The panel now belongs to another project, whose notices and message must be left alone.
      if (!panel.isCurrent(projectId)) return { message: "This review is no longer available." };
      if (result.status === "committed") {
        panel.commitMessage.clear(message);
        // The empty notices also drop the review, which has served its purpose with the commit.
        update({ progress: result.message, notices: {} });
        void panel.refresh();
      } else if (result.review) {
        update({ progress: "" });
        // Another review in the answer means that nothing was committed yet; it takes the place of
        // the one just answered and is returned, so that the user can go on with it.
        showNext(projectId, "commit", result.review);
        return { message: result.message, review: result.review };
      } else update({ progress: "", notices: { projectId, commitError: result.message } });
      return { message: result.message };
    } catch (failure) {
      const commitError = gitProductMessage(failure, "commit");
      if (panel.isCurrent(projectId)) {
        // A cancelled commit has an empty message; the notices are then cleared instead of showing
        // an error without text.
        update({ progress: "", notices: commitError ? { projectId, commitError } : {} });
      }
      return { message: "Could not complete that. Nothing was committed." };
    } finally {
      update({ isChanging: false });
    }
  }

  function repositoryName({ root }: GitSafeguardReview) {
    const project = state.projects.find(({ id }) => id === panel.projectId());
    // `||` lets an empty name fall through as well. The root is split at both kinds of slash, so
    // "C:\work\app" gives "app"; a root that ends in a slash gives an empty last part and so "this
    // repository".
    return project?.name || root.split(/[/\\]/).at(-1) || "this repository";
  }

  /** Takes back a commit's review; one of staging lives on until the next Stage All. */
  function hide() {
    const { review } = state.notices;
    if (!review) return;
    const { reviewId } = review.review;
    if (review.kind === "commit") {
      // The review's id serves as the approval id here. A failure is ignored, since the notice
      // goes away in any case.
      vantor.git.dismissApproval({ approvalId: reviewId }).catch(() => undefined);
    }
    update({ notices: { ...state.notices, review: undefined } });
    hooks.reviews.closeStagingReview();
  }

  return {
    hide,
    clearNotices() {
      // Must follow `hide`, which finds the review in the notices: emptied first, they would leave
      // a commit's review without its dismissal.
      hide();
      update({ notices: {} });
    },
    open() {
      const { review } = state.notices;
      if (review?.kind === "commit") {
        // A commit has a single step, while staging below gets three: chosen files, all files, and
        // a new scan.
        hooks.reviews.openCommitReview({ review: review.review, commit });
      }
      if (review?.kind === "stage") {
        hooks.reviews.openStagingReview({ review: review.review, stage, stageAll, rescan });
      }
    },
  };
}

/**
 * A file with several findings appears once, in the order of its first: findings in a, a, b give
 * [a, b]. The counts in the texts and the paths sent by `stageAll` both come from here, so they
 * agree.
 */
function flaggedPaths({ findings }: GitSafeguardReview): string[] {
  return [...new Set(findings.map(({ path }) => path))];
}

export function reviewNoticeText({ kind, review }: GitReview): string {
  const count = flaggedPaths(review).length;
  const found = `Dozo Zodod found possible secret exposure in ${count}`;
  // One flagged file gives "1 file that needs review before staging.", two give "2 files that need
  // review before staging."
  const isOne = count === 1;
  return kind === "stage"
    ? `${found} ${isOne ? "file that needs" : "files that need"} review before staging.`
    : `${found} staged ${isOne ? "file. Review it" : "files. Review them"} before committing.`;
}

/*
 * Carries out index changes and commits for the project in the panel. Both set isChanging, send
 * the request through withApproval, put the outcome into the panel state and release isChanging at
 * the end. As the user may switch projects during any wait, each result is checked against the
 * current project before it is shown.
 */
import type { GitIndexMutation } from "../../common/git-actions";
import { closePopupMenu } from "../shell/popup-menu";
import { type GitPanel, withApproval } from "./git-panel";
import { gitProductMessage, stageDoneLine, stageNotice } from "./git-texts";
import type { SecretReviews } from "./secret-review";

export const NO_LONGER_AVAILABLE = "This change is no longer available.";

/** Staging, unstaging and committing from the panel. */
export function createGitChanges(panel: GitPanel, reviews: SecretReviews) {
  const { state, update } = panel;

  async function mutateIndex(
    projectId: string,
    operation: GitIndexMutation["operation"],
    relativePath: string | null = null,
  ) {
    // One change at a time, and none while a status is being read, since the rows on display may
    // then be out of date.
    if (state.isChanging || state.isRefreshing || !panel.isCurrent(projectId)) {
      return update({ error: NO_LONGER_AVAILABLE });
    }
    closePopupMenu();
    reviews.clearNotices();
    const isStaging = operation.startsWith("stage");
    const progress = isStaging ? "Staging…" : "Unstaging…";
    update({ error: "", isChanging: true, progress });
    try {
      const result = await withApproval(panel, {
        send: (approvalId) =>
          vantor.git.mutateIndex({
            projectId,
            operation,
            relativePath,
            approvalId,
          } as GitIndexMutation),
        dismiss: vantor.git.dismissIndexApproval,
        isWanted: () => panel.isCurrent(projectId),
      });
      // The panel now shows another project, which must not get this one's outcome. The finally
      // block still runs.
      if (!panel.isCurrent(projectId)) return;
      // No result means that the approval was declined or no longer wanted, which is not an error.
      if (!result) return update({ progress: "" });
      const { status, message, done, review } = result;
      const isDone = status === "changed" || status === "partial";
      // A count in done, even 0, means that there is a staging outcome to tell, with the files
      // left out and those to review.
      if (isStaging && done !== undefined) {
        const notices = {
          leftOut: stageNotice(result),
          review: review ? { kind: "stage" as const, review } : undefined,
        };
        update({ progress: stageDoneLine(result), notices: { projectId, ...notices } });
      } else {
        update(isDone ? { progress: message } : { progress: "", error: message });
      }
      // Files may have been staged although the status is not a success, so the count also leads
      // to a new reading.
      if (isDone || done !== undefined) void panel.refresh();
    } catch (failure) {
      if (panel.isCurrent(projectId)) {
        update({ progress: "", error: gitProductMessage(failure, "commit") });
      }
    } finally {
      update({ isChanging: false });
    }
  }

  async function commit() {
    const projectId = panel.projectId();
    const message = panel.commitMessage.read();
    if (projectId === null) return;
    reviews.clearNotices();
    update({ error: "", isChanging: true, progress: "Committing…" });
    const showError = (commitError: string) =>
      update({ progress: "", notices: commitError ? { projectId, commitError } : {} });
    try {
      const result = await withApproval(panel, {
        send: (approvalId) => vantor.git.commit({ projectId, message, approvalId }),
        dismiss: vantor.git.dismissApproval,
        // The approval is for this very message; once the user edits it, the approval is dropped
        // instead of used.
        isWanted: () => panel.isCurrent(projectId) && panel.commitMessage.read() === message,
      });
      if (!panel.isCurrent(projectId)) return;
      if (!result) update({ progress: "" });
      else if (result.status === "committed") {
        // The committed text is passed along so that a message typed in the meantime stays.
        panel.commitMessage.clear(message);
        update({ progress: result.message });
        void panel.refresh();
      } else if (result.review) {
        const review = { kind: "commit" as const, review: result.review };
        update({ progress: "", notices: { projectId, review } });
      } else showError(result.message);
    } catch (failure) {
      if (panel.isCurrent(projectId)) showError(gitProductMessage(failure, "commit"));
    } finally {
      // Runs after the early returns and failures too, otherwise the panel would stay locked.
      update({ isChanging: false });
    }
  }

  return { mutateIndex, commit };
}

/*
 * Turns the Git panel's state, which the caller owns and changes, into labels, enabled buttons and
 * notices. `paint` works everything out afresh from that state but takes the file entries from
 * `sections`, which `showFiles` alone refills. So after a new status `showFiles` has to run before
 * `paint`, or the counts, the stage buttons and the commit hint still describe the previous one.
 * `paintCommit` can also be called by itself, since it needs no more than the message field, the
 * state and those cached sections.
 */
import { showDirectionControls } from "../../common/text-direction";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createFocusKeeper } from "../shell/keep-focus";
import { setText } from "../shell/set-text";
import type { createGitFileList } from "./git-file-rows";
import type { GitPanelState } from "./git-panel";
import {
  commitObstacle,
  type GitSections,
  gitBranchDisplay,
  gitRepositoryDisplay,
  gitStatusSections,
} from "./git-texts";
import { reviewNoticeText } from "./secret-review";

type GitParts = ReturnType<typeof findGitParts>;
export const findGitParts = () =>
  elements({
    pane: ".sidebar-pane.git",
    back: "button#git-back",
    refresh: "button#git-refresh",
    cancel: "button#git-cancel",
    project: "select#git-project",
    branch: "#git-branch",
    status: "#git-status",
    note: "#git-note",
    empty: "#git-empty",
    error: "#git-error",
    changesLabel: "#git-changes-label",
    stagedLabel: "#git-staged-label",
    conflictsLabel: "#git-conflicts-label",
    stageAll: "button#git-stage-all",
    unstageAll: "button#git-unstage-all",
    files: "ul#git-files",
    staged: "ul#git-staged",
    conflicts: "ul#git-conflicts",
    message: "textarea#git-commit-message",
    commit: "button#git-commit",
    commitHint: "#git-commit-hint",
    commitStatus: "#git-commit-status",
    commitError: "#git-commit-error",
    commitErrorText: "#git-commit-error-text",
    commitErrorDismiss: "button#git-commit-error-dismiss",
    stageNotice: "#git-stage-notice",
    stageNoticeDone: "#git-stage-notice-done",
    stageNoticeHeading: "#git-stage-notice-heading",
    stageNoticeList: "#git-stage-notice-list",
    stageNoticeDismiss: "button#git-stage-notice-dismiss",
    reviewNotice: "#git-review-notice",
    reviewMessage: "#git-review-notice-message",
    reviewView: "button#git-review-notice-view",
    reviewDismiss: "button#git-review-notice-dismiss",
  });

interface ViewContext {
  /**
   * Null stands for no project: `paint` then shows the empty text and disables refreshing and the
   * message field.
   */
  projectId(): string | null;
  /** A status is being read, whether or not the user waits for it. */
  isReading(): boolean;
}

/** Draws the panel's state. Its files are drawn apart: there may be a thousand of them. */
export function createGitView(
  parts: GitParts,
  state: GitPanelState,
  lists: Record<keyof GitSections, ReturnType<typeof createGitFileList>>,
  { projectId, isReading }: ViewContext,
) {
  const keepFocus = createFocusKeeper([parts.pane], parts.refresh);
  // Starts as three empty lists, so that `paint` can run before the first `showFiles` and counts
  // zero in each.
  let sections = gitStatusSections([]);

  function paint() {
    const id = projectId();
    const tree = shownTree();
    // A file that is staged and then edited again counts twice: alone in the repository it gives 1
    // change and 1 staged, not a total of one.
    const counts = {
      changes: sections.changes.length,
      staged: sections.staged.length,
      conflicts: sections.conflicts.length,
    };
    // `isReading` is left out on purpose of this test: a read that does not set `isRefreshing`
    // leaves the buttons usable and the cancel button hidden.
    const isBusy = state.isRefreshing || state.isChanging;

    parts.empty.hidden = id !== null;
    parts.refresh.disabled = isBusy || id === null;
    parts.cancel.hidden = !isBusy;
    parts.branch.textContent = tree
      ? showDirectionControls(gitBranchDisplay(tree.branch))
      : "No branch";
    parts.status.textContent = statusText(counts);
    parts.note.textContent = noteText();
    parts.error.textContent = state.error;
    parts.commitStatus.textContent = state.progress;
    paintProjects(isBusy);

    for (const list of Object.values(lists)) list.setBusy(isBusy);
    parts.changesLabel.textContent = `Changes (${counts.changes})`;
    parts.stagedLabel.textContent = `Staged (${counts.staged})`;
    parts.conflictsLabel.textContent = `Conflicts (${counts.conflicts})`;
    // Changes that are not listed may be of either kind.
    const mayStage = counts.changes > 0 || tree?.truncated === true;
    const mayUnstage = counts.staged > 0 || tree?.truncated === true;
    // With a cut-off list the button stays enabled even at a count of 0, because the files to
    // stage may be among those not listed.
    parts.stageAll.disabled = isBusy || !mayStage;
    parts.stageAll.title = mayStage ? "Stage All Changes" : "No changes to stage";
    parts.unstageAll.disabled = isBusy || !mayUnstage;
    parts.unstageAll.title = mayUnstage ? "Unstage All Changes" : "No staged changes";
    paintCommit();
    paintNotices();
    // Comes last, because the lines above may just have disabled or hidden the control that had
    // the focus.
    keepFocus();
  }

  function showFiles() {
    // Without a usable repository the empty fallback clears the three lists, so no rows of an
    // earlier status stay behind.
    sections = gitStatusSections(shownTree()?.entries ?? []);
    for (const section of ["changes", "staged", "conflicts"] as const) {
      lists[section].show(sections[section]);
    }
  }

  // Undefined covers three cases: nothing read yet, Git unavailable, and a folder without a
  // repository. Callers that need to tell them apart, as `statusText` does, must look at
  // `state.shown` themselves.
  function shownTree() {
    const status = state.shown?.status;
    return status?.available && status.repository ? status : undefined;
  }

  function statusText(counts: Record<"changes" | "staged" | "conflicts", number>) {
    // A read in the background is announced only while there is nothing else to show. Once a
    // status or an error stands there, it stays until the read is done, so the text does not
    // flicker.
    const isFirst = isReading() && !state.shown && state.error === "";
    if (state.isRefreshing || isFirst) return "Refreshing…";
    const { changes, staged, conflicts } = counts;
    if (shownTree()) return `${changes} changes · ${staged} staged · ${conflicts} conflicts`;
    if (!state.shown) return "";
    return state.shown.status.available
      ? "This folder is not a Git repository"
      : "Git is unavailable";
  }

  function noteText() {
    const tree = shownTree();
    // Tested before the empty list, since a cut-off list with no entries must not be reported as
    // "No changes". Without a tree the comparison below is `undefined === 0`, which gives an empty
    // note.
    if (tree?.truncated) return "Some changes are not listed.";
    return tree?.entries.length === 0 ? "No changes" : "";
  }

  function paintProjects(isBusy: boolean) {
    const { projects } = state;
    const tree = shownTree();
    parts.project.disabled = isBusy || projects.length === 0;
    if (projects.length === 0) {
      parts.project.replaceChildren(el("option", { value: "" }, "No project open"));
      return;
    }
    const options = projects.map(({ id, name }) => {
      // The shown status may belong to another project than the chosen one, so the ids are
      // compared before ahead and behind are put beside a name. The `tree` at the end also tells
      // the compiler that it is defined in the next line.
      const isShown = id === state.shown?.projectId && tree;
      // As a label the spaces between name and distance stay.
      const label = isShown ? gitRepositoryDisplay(name, tree.ahead, tree.behind) : name;
      return el("option", { value: id, label: showDirectionControls(label) });
    });
    // `every` walks over the new options only: if the list shrinks from 3 to its first 2, both
    // match and this is true. That is why the lengths are compared as well before the old options
    // are kept.
    const isSame = options.every((option, index) =>
      option.isEqualNode(parts.project.options[index] ?? null),
    );
    // An open list would close.
    if (!isSame || parts.project.options.length !== options.length) {
      parts.project.replaceChildren(...options);
    }
    // Set on each paint, also when the options were kept: replacing them loses the selection, and
    // the user's own choice in the list may differ from the project in force.
    parts.project.value = projectId() ?? "";
  }

  function paintCommit() {
    const { value: message } = parts.message;
    const tree = shownTree();
    // A merge whose conflicts are settled can be committed with 0 files staged, for it still has
    // to record its second parent. A cut-off list also counts as ready below, since staged files
    // may be among those not listed.
    const isResolved = tree?.isMerging === true && sections.conflicts.length === 0;
    const isReady = sections.staged.length > 0 || isResolved || tree?.truncated === true;
    const obstacle = commitObstacle({ hasRepository: tree !== undefined, isReady, message });
    parts.message.disabled = projectId() === null;
    // Being busy disables the button but is no obstacle, so the hint keeps its text while a
    // refresh or a change runs.
    parts.commit.disabled = state.isRefreshing || state.isChanging || obstacle !== "";
    parts.commit.title = obstacle || "Commit staged changes";
    setText(parts.commitHint, obstacle || "Commit the staged changes.");
  }

  function paintNotices() {
    const { commitError = "", leftOut, review } = state.notices;
    parts.commitError.hidden = commitError === "";
    parts.commitErrorText.textContent = commitError;
    parts.stageNotice.hidden = !leftOut;
    parts.stageNoticeDone.textContent = leftOut?.done ?? "";
    parts.stageNoticeHeading.textContent = leftOut?.heading ?? "";
    // Rebuilt on each paint, and emptied by the same call when there is no notice.
    parts.stageNoticeList.replaceChildren(
      ...(leftOut?.items ?? []).map(({ path, reason }) =>
        el("li", {}, el("strong", {}, showDirectionControls(path)), el("span", {}, reason)),
      ),
    );
    parts.reviewNotice.hidden = !review;
    parts.reviewMessage.textContent = review ? reviewNoticeText(review) : "";
  }

  return { paint, paintCommit, showFiles };
}

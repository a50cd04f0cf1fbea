import type { GitStatusEntry, GitStatusResult } from "../../common/git-status";
import type { ProjectSummary } from "../../common/projects";
import { showDirectionControls } from "../../common/text-direction";
import { el } from "../shell/element";
import { createFocusKeeper } from "../shell/keep-focus";
import { type AskGitApproval, createGitApproval, type GitApprovalParts } from "./approval-dialog";
import { createGitChanges, NO_LONGER_AVAILABLE } from "./git-changes";
import { createGitFileList } from "./git-file-rows";
import type { GitHooks, GitPanel, GitPanelState } from "./git-panel";
import {
  commitObstacle,
  gitBranchDisplay,
  gitProductMessage,
  gitRepositoryDisplay,
  gitStatusSections,
} from "./git-texts";
import { createSecretReviews, reviewNoticeText } from "./secret-review";

interface GitParts {
  pane: HTMLElement;
  back: HTMLButtonElement;
  refresh: HTMLButtonElement;
  cancel: HTMLButtonElement;
  project: HTMLSelectElement;
  branch: HTMLElement;
  status: HTMLElement;
  note: HTMLElement;
  empty: HTMLElement;
  error: HTMLElement;
  changesLabel: HTMLElement;
  stagedLabel: HTMLElement;
  conflictsLabel: HTMLElement;
  stageAll: HTMLButtonElement;
  unstageAll: HTMLButtonElement;
  files: HTMLElement;
  staged: HTMLElement;
  conflicts: HTMLElement;
  message: HTMLTextAreaElement;
  commit: HTMLButtonElement;
  commitHint: HTMLElement;
  commitStatus: HTMLElement;
  commitError: HTMLElement;
  commitErrorText: HTMLElement;
  commitErrorDismiss: HTMLButtonElement;
  stageNotice: HTMLElement;
  stageNoticeDone: HTMLElement;
  stageNoticeHeading: HTMLElement;
  stageNoticeList: HTMLElement;
  stageNoticeDismiss: HTMLButtonElement;
  reviewNotice: HTMLElement;
  reviewMessage: HTMLElement;
  reviewView: HTMLButtonElement;
  reviewDismiss: HTMLButtonElement;
  approval: GitApprovalParts;
}

/** The changes of one project: looking at them, staging and committing. */
export function mountSourceControl(parts: GitParts, hooks: GitHooks) {
  const state: GitPanelState = {
    ...{ projects: [], selectedId: null, shown: undefined },
    ...{ isRefreshing: false, isChanging: false, error: "", progress: "", notices: {} },
  };
  /** The status that is being read. Files that change meanwhile ask for one more after it. */
  let reading: { isOutdated: boolean } | undefined;
  /** The project that was looked at last. */
  let currentId: string | null = null;
  let sections = gitStatusSections([]);

  const ask: AskGitApproval = createGitApproval(parts.approval);
  const projectId = () => state.selectedId ?? hooks.projectId();
  const panel: GitPanel = {
    ...{ state, hooks, ask, projectId },
    update(change) {
      Object.assign(state, change);
      if ("shown" in change) showFiles();
      paint();
    },
    isCurrent: (id) => id === projectId(),
    refresh: () => refresh(),
    commitMessage: {
      read: () => parts.message.value.trim(),
      clear() {
        parts.message.value = "";
        fitMessage();
      },
    },
  };
  const { update } = panel;
  const keepFocus = createFocusKeeper([parts.pane], parts.refresh);
  const reviews = createSecretReviews(panel);
  const { mutateIndex, commit } = createGitChanges(panel, reviews);

  const changeOne = (operation: "stage" | "unstage") => (path: string) => {
    if (state.shown) void mutateIndex(state.shown.projectId, operation, path);
  };
  const lists = {
    changes: createGitFileList(parts.files, {
      onOpen: ({ path }) => showDiff(path, false),
      action: { name: "Stage", sign: "+", run: changeOne("stage") },
    }),
    staged: createGitFileList(parts.staged, {
      onOpen: ({ path }) => showDiff(path, true),
      action: { name: "Unstage", sign: "−", run: changeOne("unstage") },
    }),
    conflicts: createGitFileList(parts.conflicts, { onOpen: openConflict }),
  };

  /** With `isAsked` the user waits for it. */
  async function refresh(isAsked = false): Promise<void> {
    const id = projectId();
    if (id !== currentId) showOther(id);
    if (id === null) return;
    if (reading && !isAsked) {
      reading.isOutdated = true;
      return;
    }
    const own = { isOutdated: false };
    reading = own;
    // What the user was told stays while only files change.
    update(isAsked ? { error: "", isRefreshing: true } : {});
    try {
      const status = await vantor.git.status({ projectId: id });
      if (reading !== own) return;
      tellFiles(id, status);
      // An error that stood in place of a status is over.
      update({ shown: { projectId: id, status }, ...(!state.shown && { error: "" }) });
    } catch (failure) {
      if (reading !== own) return;
      const error = gitProductMessage(failure, "status");
      // One that the user has cancelled leaves what was known.
      if (error === "") return;
      hooks.onStatus(id, null, null);
      update({ shown: undefined, error });
    } finally {
      if (reading === own) {
        reading = undefined;
        update({ isRefreshing: false });
        if (own.isOutdated) await refresh();
      }
    }
  }

  function showOther(id: string | null) {
    const markedId = id ?? currentId;
    if (markedId !== null) hooks.onStatus(markedId, null, null);
    currentId = id;
    reading = undefined;
    reviews.clearNotices();
    update({ shown: undefined, isRefreshing: false, error: "", progress: "" });
  }

  function tellFiles(id: string, status: GitStatusResult) {
    if (!status.available || !status.repository) return hooks.onStatus(id, null, null);
    const { entries, additions, deletions } = status;
    const hasTotals = additions !== undefined && deletions !== undefined;
    hooks.onStatus(id, entries, hasTotals ? { additions, deletions } : null);
  }

  async function showDiff(path: string, staged: boolean) {
    const id = projectId();
    if (id === null) return;
    update({ error: "" });
    try {
      const diff = await vantor.git.diff({ projectId: id, relativePath: path, staged });
      if (!panel.isCurrent(id)) update({ error: NO_LONGER_AVAILABLE });
      else if (diff.binary) update({ error: "This file is binary." });
      else hooks.showDiff(path, diff.text);
    } catch (failure) {
      update({ error: gitProductMessage(failure, "diff") });
    }
  }

  function openConflict({ path }: GitStatusEntry) {
    const id = projectId();
    if (id !== null) hooks.openFile(id, path, 1);
  }

  function paint() {
    const id = projectId();
    const tree = shownTree();
    const counts = {
      changes: sections.changes.length,
      staged: sections.staged.length,
      conflicts: sections.conflicts.length,
    };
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
    parts.stageAll.disabled = isBusy || counts.changes === 0;
    parts.stageAll.title = counts.changes > 0 ? "Stage All Changes" : "No changes to stage";
    parts.unstageAll.disabled = isBusy || counts.staged === 0;
    parts.unstageAll.title = counts.staged > 0 ? "Unstage All Changes" : "No staged changes";
    paintCommit();
    paintNotices();
    keepFocus();
  }

  function showFiles() {
    sections = gitStatusSections(shownTree()?.entries ?? []);
    for (const section of ["changes", "staged", "conflicts"] as const) {
      lists[section].show(sections[section]);
    }
  }

  function shownTree() {
    const status = state.shown?.status;
    return status?.available && status.repository ? status : undefined;
  }

  function statusText(counts: Record<"changes" | "staged" | "conflicts", number>) {
    const isFirst = reading !== undefined && !state.shown && state.error === "";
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
      const isShown = id === state.shown?.projectId && tree;
      // As a label the spaces between name and distance stay.
      const label = isShown ? gitRepositoryDisplay(name, tree.ahead, tree.behind) : name;
      return el("option", { value: id, label: showDirectionControls(label) });
    });
    const isSame = options.every((option, index) =>
      option.isEqualNode(parts.project.options[index] ?? null),
    );
    // An open list would close.
    if (!isSame || parts.project.options.length !== options.length) {
      parts.project.replaceChildren(...options);
    }
    parts.project.value = projectId() ?? "";
  }

  function paintCommit() {
    const { value: message } = parts.message;
    const hasRepository = shownTree() !== undefined;
    const stagedCount = sections.staged.length;
    const obstacle = commitObstacle({ hasRepository, stagedCount, message });
    parts.message.disabled = projectId() === null;
    parts.commit.disabled = state.isRefreshing || state.isChanging || obstacle !== "";
    parts.commit.title = obstacle || "Commit staged changes";
    parts.commitHint.textContent = obstacle || "Commit the staged changes.";
  }

  function paintNotices() {
    const { commitError = "", leftOut, review } = state.notices;
    parts.commitError.hidden = commitError === "";
    parts.commitErrorText.textContent = commitError;
    parts.stageNotice.hidden = !leftOut;
    parts.stageNoticeDone.textContent = leftOut?.done ?? "";
    parts.stageNoticeHeading.textContent = leftOut?.heading ?? "";
    parts.stageNoticeList.replaceChildren(
      ...(leftOut?.items ?? []).map(({ path, reason }) =>
        el("li", {}, el("strong", {}, showDirectionControls(path)), el("span", {}, reason)),
      ),
    );
    parts.reviewNotice.hidden = !review;
    parts.reviewMessage.textContent = review ? reviewNoticeText(review) : "";
  }

  function fitMessage() {
    parts.message.style.height = "";
    if (parts.message.value !== "") {
      parts.message.style.height = `${parts.message.scrollHeight + 2}px`;
    }
  }

  parts.back.addEventListener("click", hooks.onBack);
  parts.refresh.addEventListener("click", () => refresh(true));
  parts.cancel.addEventListener("click", () => void vantor.git.cancel().catch(() => undefined));
  parts.project.addEventListener("change", () => {
    update({ selectedId: parts.project.value || null });
    void refresh(true);
  });
  for (const [button, operation] of [
    [parts.stageAll, "stage-all"],
    [parts.unstageAll, "unstage-all"],
  ] as const) {
    button.addEventListener("click", (event) => {
      // The button stands in the title that folds the section.
      event.preventDefault();
      if (state.shown) void mutateIndex(state.shown.projectId, operation);
    });
  }
  parts.commit.addEventListener("click", commit);
  parts.message.addEventListener("input", () => {
    fitMessage();
    paintCommit();
  });
  parts.message.addEventListener("keydown", (event) => {
    const isCommit = event.key === "Enter" && (event.ctrlKey || event.metaKey);
    if (!isCommit || event.isComposing || parts.commit.disabled) return;
    event.preventDefault();
    void commit();
  });
  parts.commitErrorDismiss.addEventListener("click", () =>
    update({ notices: { ...state.notices, commitError: "" } }),
  );
  parts.stageNoticeDismiss.addEventListener("click", reviews.clearNotices);
  parts.reviewView.addEventListener("click", reviews.open);
  parts.reviewDismiss.addEventListener("click", reviews.hide);
  paint();

  return {
    refresh: () => refresh(),
    setProjects(list: readonly ProjectSummary[], focusedProjectId: string | null) {
      const projects = list
        .filter(({ visible, rootMissing }) => visible && !rootMissing)
        .map(({ id, name }) => ({ id, name }));
      const isListed = (id: string | null) => projects.some((project) => project.id === id);
      const before = state.selectedId;
      const selectedId = [before, focusedProjectId].find(isListed) ?? projects[0]?.id ?? null;
      update({ projects, selectedId });
      if (selectedId !== before) void refresh();
    },
  };
}

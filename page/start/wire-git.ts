import { fileNameOf } from "../editor/document-session";
import { mountSearch } from "../git/search-panel";
import { mountSourceControl } from "../git/source-control-panel";
import { elements } from "../shell/elements";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** The changes of a project, and finding text in all of them. */
export function wireGit(panels: Panels, workspace: Workspace): void {
  const hooks = {
    projectId: workspace.focusedProjectId,
    onBack: () => panels.shell?.dispatchCorvendexCommand("toggleFiles"),
    async openFile(rootId: string, relativePath: string, line: number) {
      panels.shell?.showEditor();
      const name = fileNameOf(relativePath);
      const isShown = await panels.editor?.openGrantedFile(rootId, relativePath, name);
      if (isShown) panels.editor?.revealPosition(line - 1, 0);
    },
  };
  const sourceControl = mountSourceControl(
    {
      ...elements({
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
      }),
      approval: elements({
        dialog: "dialog#git-approval",
        title: "#git-approval-title",
        message: "#git-approval-message",
        accept: "button#git-approval-accept",
        cancel: "button#git-approval-cancel",
      }),
    },
    {
      ...hooks,
      showDiff(name, text) {
        panels.shell?.showEditor();
        panels.editor?.showReadOnly(name, text);
      },
      onStatus: (...status) => panels.files?.setGitStatus(...status),
      reviews: {
        openStagingReview: (session) => panels.safeguard?.openStagingReview(session),
        openCommitReview: (session) => panels.safeguard?.openCommitReview(session),
        closeStagingReview: () => panels.safeguard?.closeStagingReview(),
      },
    },
  );
  const search = mountSearch(
    elements({
      pane: ".sidebar-pane.search",
      back: "button#search-back",
      empty: "#search-empty",
      query: "input#search-query",
      regex: "input#search-regex",
      matchCase: "input#search-match-case",
      wholeWord: "input#search-whole-word",
      include: "input#search-include",
      exclude: "input#search-exclude",
      run: "button#search-run",
      clear: "button#search-clear",
      cancel: "button#search-cancel",
      status: "#search-status",
      results: "ul#search-results",
      error: "#search-error",
    }),
    hooks,
  );
  panels.git = {
    refresh: sourceControl.refresh,
    setProject() {
      search.setProject();
      void sourceControl.refresh();
    },
    setProjects(projects, focusedProjectId) {
      search.setProjects(projects);
      sourceControl.setProjects(projects, focusedProjectId);
    },
    focusFolder: search.focusFolder,
  };
}

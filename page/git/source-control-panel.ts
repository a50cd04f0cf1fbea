/*
 * Connects the elements of the Git panel to one shared state object, to the reading of a project's
 * status, and to the modules for staging, committing and secret reviews. Code here changes the
 * state through update, which writes into the object and then paints. refresh reads the status of
 * the project that projectId gives, drops an answer that has been overtaken, and passes the files
 * to the hooks and to state.shown. Staging acts on the project in state.shown, so it needs a
 * status first. The caller has to use setProjects before bringBackCommit.
 */
import type { GitStatusEntry, GitStatusResult } from "../../common/git-status";
import type { ProjectSummary } from "../../common/projects";
import { type AskGitApproval, createGitApproval } from "./approval-dialog";
import { createGitChanges, NO_LONGER_AVAILABLE } from "./git-changes";
import { createGitFileList } from "./git-file-rows";
import type { GitHooks, GitPanel, GitPanelState } from "./git-panel";
import { gitProductMessage } from "./git-texts";
import { createGitView, findGitParts } from "./git-view";
import { createSecretReviews } from "./secret-review";

/** The changes of one project: looking at them, staging and committing. */
export function mountSourceControl(hooks: GitHooks) {
  const parts = findGitParts();
  const state: GitPanelState = {
    projects: [],
    selectedId: null,
    shown: undefined,
    isRefreshing: false,
    isChanging: false,
    error: "",
    progress: "",
    notices: {},
  };
  /** The status that is being read. Files that change meanwhile ask for one more after it. */
  let reading: { isOutdated: boolean } | undefined;
  /** The project that was looked at last. */
  let currentId: string | null = null;

  const ask: AskGitApproval = createGitApproval();
  // A project chosen in the panel wins; without a choice the panel follows the project that the
  // hooks name.
  const projectId = () => state.selectedId ?? hooks.projectId();
  const panel: GitPanel = {
    state,
    hooks,
    ask,
    projectId,
    // Needs view, which is made further below: whatever receives the panel before that may keep
    // update, but must not call it while it is being set up.
    update(change) {
      Object.assign(state, change);
      // The key counts, not its value: setting shown to undefined must redraw the lists too.
      if ("shown" in change) view.showFiles();
      view.paint();
    },
    isCurrent: (id) => id === projectId(),
    refresh: () => refresh(),
    commitMessage: {
      read: () => parts.message.value.trim(),
      clear(committed) {
        // Text that was typed while the commit ran differs from what was committed and stays in
        // the box.
        if (panel.commitMessage.read() !== committed) return;
        parts.message.value = "";
        fitMessage();
        hooks.onMessageChange();
      },
    },
  };
  const { update } = panel;
  const reviews = createSecretReviews(panel);
  const { mutateIndex, commit } = createGitChanges(panel, reviews);

  // Uses the project whose files are on display, not the chosen one, so a path is not staged in a
  // project that it was not listed for.
  const changeOne = (operation: "stage" | "unstage") => (path: string) => {
    if (state.shown) void mutateIndex(state.shown.projectId, operation, path);
  };
  const lists = {
    changes: createGitFileList(parts.files, {
      onOpen: (entry) => showDiff(entry, false),
      action: { name: "Stage", sign: "+", run: changeOne("stage") },
    }),
    staged: createGitFileList(parts.staged, {
      onOpen: (entry) => showDiff(entry, true),
      action: { name: "Unstage", sign: "−", run: changeOne("unstage") },
    }),
    conflicts: createGitFileList(parts.conflicts, { onOpen: openFile }),
  };
  const view = createGitView(parts, state, lists, {
    projectId,
    isReading: () => reading !== undefined,
  });

  /** With `isAsked` the user waits for it. */
  async function refresh(isAsked = false): Promise<void> {
    const id = projectId();
    // Must come before the test for a running read: showOther drops the read of the former
    // project, which would otherwise only be marked outdated.
    if (id !== currentId) showOther(id);
    if (id === null) return;
    if (reading && !isAsked) {
      reading.isOutdated = true;
      return;
    }
    // Each read is known by its own object. One that the user asks for takes the place of a
    // running one, whose answer then fails the comparisons with own and is dropped.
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
      // A look that the user has cancelled leaves what was known.
      if (error === "") return;
      hooks.onStatus(id, null, null);
      update({ shown: undefined, error });
    } finally {
      if (reading === own) {
        // Cleared before the next refresh, which would otherwise find a read still running, mark
        // it and return. Many changes during one read lead to a single further read.
        reading = undefined;
        update({ isRefreshing: false });
        if (own.isOutdated) await refresh();
      }
    }
  }

  function showOther(id: string | null) {
    // With no project left, the former one is the one whose status has to go.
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

  async function showDiff(entry: GitStatusEntry, staged: boolean) {
    const { path, untracked } = entry;
    const id = projectId();
    if (id === null) return;
    update({ error: "" });
    try {
      const diff = await vantor.git.diff({ projectId: id, relativePath: path, staged });
      if (!panel.isCurrent(id)) update({ error: NO_LONGER_AVAILABLE });
      else if (diff.binary) update({ error: "This file is binary." });
      // Git has nothing to compare a new file with: an empty tab would look like an empty file.
      else if (untracked && diff.text === "") openFile(entry);
      else hooks.showDiff(path, diff.text);
    } catch (failure) {
      update({ error: gitProductMessage(failure, "diff") });
    }
  }

  function openFile({ path }: GitStatusEntry) {
    const id = projectId();
    if (id !== null) hooks.openFile(id, path, 1);
  }

  function fitMessage() {
    // Without this reset scrollHeight would not fall below the former height, and the box could
    // not shrink after text is deleted.
    parts.message.style.height = "";
    if (parts.message.value !== "") {
      parts.message.style.height = `${parts.message.scrollHeight + 2}px`;
    }
  }

  parts.back.addEventListener("click", hooks.onBack);
  parts.refresh.addEventListener("click", () => refresh(true));
  parts.cancel.addEventListener("click", () => void vantor.git.cancel().catch(() => undefined));
  parts.project.addEventListener("change", () => {
    // An empty choice becomes null, so projectId falls back to the hooks. The choice is stored
    // before the hook is told, because unsentCommit names the project along with the message.
    update({ selectedId: parts.project.value || null });
    hooks.onMessageChange();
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
    view.paintCommit();
    hooks.onMessageChange();
  });
  parts.message.addEventListener("keydown", (event) => {
    const isCommit = event.key === "Enter" && (event.ctrlKey || event.metaKey);
    // Enter also confirms a word in an input method, and a key press does not pass through the
    // button, so its disabled state is checked here.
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
  view.paint();

  return {
    refresh: () => refresh(),
    /** What a crash of the page would take away: the message, and the project that it is meant for. */
    unsentCommit(): Record<string, string> {
      const { value: commitMessage } = parts.message;
      return commitMessage === "" ? {} : { commitMessage, commitProject: projectId() ?? "" };
    },
    // Needs the list from setProjects: a project that is not in it leaves the panel as it is.
    bringBackCommit({ commitMessage = "", commitProject }: Readonly<Record<string, string>>) {
      const project = state.projects.find(({ id }) => id === commitProject);
      // Elsewhere it would be committed to another one.
      if (!project) return;
      parts.message.value = commitMessage;
      update({ selectedId: project.id });
      void refresh();
    },
    setProjects(list: readonly ProjectSummary[], focusedProjectId: string | null) {
      const projects = list
        .filter(({ visible, rootMissing }) => visible && !rootMissing)
        .map(({ id, name }) => ({ id, name }));
      const isListed = (id: string | null) => projects.some((project) => project.id === id);
      const before = state.selectedId;
      // Keeps the former choice while it is listed, then takes the focused project, then the
      // first. With a and b listed, c chosen before and b focused, the result is b; an empty list
      // gives null.
      const selectedId = [before, focusedProjectId].find(isListed) ?? projects[0]?.id ?? null;
      update({ projects, selectedId });
      if (selectedId !== before) void refresh();
    },
  };
}

/*
 * Keeps the tree of files and the list of projects in step with the main process, the disk and the
 * other panels. `state` and `listings` hold what is known, and `paint` derives tree, list, notes
 * and Git summary from them, so a change there needs a repaint afterwards. Lists of projects come
 * in through `takeProjects`, the contents of folders through `open` and `reload`. Failures of
 * actions in the panel go to its error line through `attempt`. Mounting starts the first refresh
 * by itself.
 */
import type { FilesystemChangePayload } from "../../common/filesystem-events";
import type { GitLineTotals, GitStatusEntry } from "../../common/git-status";
import type { ProjectFileRef, ProjectSummary } from "../../common/projects";
import { elements } from "../shell/elements";
import { createErrorLine } from "../shell/error-line";
import { openPopupMenu, type PopupMenuEntry } from "../shell/popup-menu";
import { createTreeListings, type FolderRef } from "../shell/tree-listings";
import { filterRows, type TreeRow, treeRows } from "../shell/tree-rows";
import { createTreeView } from "../shell/tree-view";
import { changedFolders } from "./changed-folders";
import { createEntryActions, type EntryHooks } from "./entry-actions";
import { emptyFilesState, isPrimary, lookOf, projectLook, visibleProjects } from "./files-state";
import { indexGitDecorations } from "./git-decorations";
import { mountGitSummary } from "./git-summary";
import { listFolder } from "./list-folder";
import { createProjectActions } from "./project-actions";
import { createProjectList } from "./project-list";

interface FilesHooks extends EntryHooks {
  activeDocument(): ProjectFileRef | null;
  /** With null when no project is left to focus. */
  onFocus(project: ProjectSummary | null): void;
  onProjects(projects: ProjectSummary[]): void;
  onManageAccess(project: ProjectSummary): void;
  onOpenSourceControl(): void;
}

interface FilesOptions {
  /** A window that was opened blank focuses no project by itself. */
  startBlank: boolean;
}

const MISSING_NOTE =
  "This project folder is missing on disk. Restore the folder or remove the grant, then use Refresh Files.";
const EMPTY_NOTE = "This folder has no visible files.";
const NO_MATCH_NOTE = "No match in the folders that are open.";

/** The registered projects, and the files of those that are open. */
export function mountFiles(hooks: FilesHooks, { startBlank }: FilesOptions) {
  const parts = elements({
    filter: "input#files-filter",
    filterClear: "button#files-filter-clear",
    /** Shown while there is no project at all; its button opens the first one. */
    empty: "#files-empty",
    /** The projects that are not in the tree. */
    manage: "#manage",
    tree: "#tree",
    error: "#project-error",
  });
  const state = emptyFilesState();
  // Holds for the first refresh only; the next one focuses a project as usual.
  let staysBlank = startBlank;
  /** How many lists of projects were taken over. */
  let listsTaken = 0;
  // The adding under way, if there is one; a second request waits for it instead of starting its
  // own.
  let adding: Promise<void> | undefined;
  const attempt = createErrorLine(parts.error);
  const listings = createTreeListings(listFolder);
  const gitSummary = mountGitSummary(hooks.onOpenSourceControl);
  const tree = createTreeView({
    host: parts.tree,
    // Asks for the document anew for each row, so `tree.refresh` is enough when another one is
    // shown.
    look: (row) => lookOf(state, hooks.activeDocument(), row),
    isStop: ({ kind }) => kind !== "root",
    onActivate: (row) => attempt(() => activate(row)),
    onToggle: (row) => attempt(() => toggle(row)),
    onMenu: (row, x, y) => {
      const project = row.kind === "root" ? projectById(row.rootId) : undefined;
      openMenu(row.name, project ? projectMenu(project) : entryActions.menu(row), x, y);
    },
    onKey: (row, key) => {
      // The root row is the project itself, which can be neither renamed nor trashed as an entry.
      if (row.kind === "root") return;
      attempt(() => (key === "F2" ? entryActions.rename(row) : entryActions.trash(row)));
    },
  });
  const showList = createProjectList(parts.manage, {
    lookOf: ({ id }) => projectLook(state, id),
    onChoose: (project) => attempt(() => focus(project)),
    onMenu: (project, x, y, row) =>
      openMenu(project.name, projectMenu(project), x, y, () => row.focus()),
    onLeave: focusWhatIsLeft,
  });
  // The callbacks above use `entryActions` before this line has made it, so the tree must not call
  // them while it is being created.
  const entryActions = createEntryActions({ hooks, listings, tree, open });
  const projectActions = createProjectActions({
    show: showProjects,
    focus,
    onManageAccess: hooks.onManageAccess,
  });

  const projectById = (id: string) => state.projects.find((project) => project.id === id);
  const projectMenu = (project: ProjectSummary) =>
    projectActions.menu(project, isPrimary(state, project.id));

  function paint() {
    const query = parts.filter.value.trim().toLowerCase();
    const visible = visibleProjects(state);
    // The tree is there only while the focused project is a visible one.
    const hasTree = visible.some(({ id }) => id === state.focusedId);
    // Without a tree the visible projects are listed too, or they could not be reached at all. The
    // filter narrows this list by name as it narrows the tree.
    const listed = state.projects.filter(
      (project) => !(project.visible && hasTree) && project.name.toLowerCase().includes(query),
    );
    parts.filterClear.hidden = parts.filter.value === "";
    parts.empty.hidden = state.projects.length > 0;
    // Asked before the tree is hidden, as a hidden element can't keep the keyboard.
    const losesFocus = !hasTree && parts.tree.contains(document.activeElement);
    parts.tree.hidden = !hasTree;
    showList(listed);
    // Only now, when the list has been painted and may offer a button to go to.
    if (losesFocus) focusWhatIsLeft();
    paintGitSummary();
    // Each visible project gets a root row, not just the focused one.
    const roots = visible.map(({ id, name }) => ({ id, name, note: noteFor(id) }));
    const rows = hasTree ? filterRows(treeRows(roots, listings), query) : [];
    tree.show(hasTree && rows.length === 0 ? [noMatchRow()] : rows);
  }

  /** What had the keyboard is gone. */
  function focusWhatIsLeft() {
    // The tree comes first, then the list of projects, then the button shown when there are none.
    if (!parts.tree.hidden) return tree.focus();
    const left = [parts.manage, parts.empty].find(({ hidden }) => !hidden);
    left?.querySelector("button")?.focus();
  }

  function noMatchRow(): TreeRow {
    const place = { rootId: "", relativePath: "", depth: 0, position: 1, siblings: 1 };
    return { kind: "note", name: NO_MATCH_NOTE, open: false, ...place };
  }

  function paintGitSummary() {
    const { projectId, entries, totals } = state.git;
    // The status may belong to a project that has been hidden or removed since; its entries must
    // not stay on show.
    const isShown = visibleProjects(state).some(({ id }) => id === projectId);
    gitSummary.show(isShown ? entries : null, totals);
  }

  function noteFor(projectId: string) {
    if (state.missing.has(projectId)) return MISSING_NOTE;
    // A folder that was not listed yet gives undefined, not 0, so it isn't called empty before its
    // contents are known.
    return listings.get(projectId, "")?.length === 0 ? EMPTY_NOTE : undefined;
  }

  // The keyboard goes back to the tree unless the menu was opened elsewhere: the project list
  // passes its own row.
  function openMenu(
    name: string,
    entries: PopupMenuEntry[],
    x: number,
    y: number,
    returnFocus = tree.focus,
  ) {
    openPopupMenu({ label: `${name} actions`, entries, x, y, attempt, returnFocus });
  }

  async function activate(row: TreeRow) {
    const project = projectById(row.rootId);
    if (row.kind === "folder") await toggle(row);
    else if (row.kind === "file") await hooks.openFile(row.rootId, row.relativePath, row.name);
    else if (project) await focus(project);
  }

  async function toggle(row: TreeRow) {
    if (!row.open) return open(row);
    // Closing keeps the listing, so opening the folder again can show it at once.
    listings.setOpen(row.rootId, row.relativePath, false);
    paint();
  }

  /** Shows at once what is known of the folder, then what is in it now. */
  async function open({ rootId, relativePath }: FolderRef) {
    listings.setOpen(rootId, relativePath, true);
    paint();
    // The missing folder stays open without being read, as its note explains what to do.
    if (state.missing.has(rootId)) return;
    try {
      await listings.load(rootId, relativePath);
    } catch (failure) {
      // Closed again, so that it doesn't look open with contents that could not be read.
      listings.setOpen(rootId, relativePath, false);
      throw failure;
    } finally {
      // Runs after success and failure alike, and before the failure reaches the caller.
      paint();
    }
  }

  async function focus(project: ProjectSummary) {
    // Set before the hook and the repaint, as both may depend on which project is focused.
    state.focusedId = project.id;
    hooks.onFocus(project);
    await open({ rootId: project.id, relativePath: "" });
  }

  /** The first project takes over when none is focused, here and in every other panel. */
  function focusFirst() {
    // A focus that still holds is left alone; `takeProjects` has cleared it if its project is gone
    // or hidden.
    if (state.focusedId) return;
    const [first] = visibleProjects(state);
    state.focusedId = first?.id;
    // Only marked as open here; reading the folder is left to `showFocused`, which callers run
    // afterwards.
    if (first) listings.setOpen(first.id, "", true);
    // Null tells the other panels that no project is left.
    hooks.onFocus(first ?? null);
  }

  /** Takes over a list of the main process. What is gone or hidden loses the focus. */
  function takeProjects(projects: ProjectSummary[]) {
    // Lets `readProjects` notice that a list arrived while it was waiting for its own.
    listsTaken += 1;
    const known = new Set(projects.map(({ id }) => id));
    // Compares with the old list, so it has to run before that is replaced.
    for (const { id } of state.projects) if (!known.has(id)) listings.forget(id, "");
    state.projects = projects;
    state.missing = new Set(projects.filter(({ rootMissing }) => rootMissing).map(({ id }) => id));
    if (!visibleProjects(state).some(({ id }) => id === state.focusedId))
      state.focusedId = undefined;
  }

  /** A list that was overtaken by a newer one, such as a change's answer, is asked for again. */
  async function readProjects() {
    for (;;) {
      const before = listsTaken;
      const projects = await vantor.projects.list();
      // If the count was 3 when asking and is 4 at the answer, another list was taken meanwhile.
      // This one may be older, so it is dropped and the loop asks again.
      if (listsTaken === before) return takeProjects(projects);
    }
  }

  async function showProjects(projects: ProjectSummary[]) {
    takeProjects(projects);
    // Comes before the hook, so other panels hear of the focus first and then of the list.
    focusFirst();
    hooks.onProjects(projects);
    await showFocused();
  }

  async function refresh() {
    await readProjects();
    if (!staysBlank) focusFirst();
    staysBlank = false;
    hooks.onProjects(state.projects);
    await showFocused();
  }

  async function showFocused() {
    const id = state.focusedId;
    // Open but never listed means that its files still have to be read. In other cases a repaint
    // is enough.
    const isUnknown = id !== undefined && listings.isOpen(id, "") && !listings.get(id, "");
    if (isUnknown) await open({ rootId: id, relativePath: "" });
    else paint();
  }

  async function addProject() {
    // Noted before asking, since the answer is a whole list that doesn't say which project is new.
    const known = new Set(state.projects.map(({ id }) => id));
    const projects = await vantor.projects.add();
    takeProjects(projects);
    hooks.onProjects(projects);
    // With several new ones the first is focused. When the user added nothing, there is none and
    // the focus stays.
    const added = projects.find(({ id }) => !known.has(id));
    if (added) await focus(added);
    else paint();
  }

  /** A double click asks for one folder, not for two. */
  async function openProjectFolder() {
    // The first call stores its promise and later ones await the same. It is cleared when settled,
    // so the next click can ask again.
    adding ??= attempt(addProject).finally(() => {
      adding = undefined;
    });
    await adding;
    tree.focus();
  }

  async function reload(folders: FolderRef[]) {
    // Missing projects are left out, as reading their folders could only fail. What comes back are
    // the folders that could not be listed, with their failures.
    const lost = await listings.reload(folders.filter(({ rootId }) => !state.missing.has(rootId)));
    paint();
    return lost;
  }

  /** Another window may have added or removed some, or made another one the first. */
  async function followProjects() {
    const before = state.projects;
    // Read before the new list is taken, which may clear the focus. A window without focus thus
    // stays without, and one that lost its project gets the first.
    const hadFocus = state.focusedId !== undefined;
    await readProjects();
    // A window that was opened blank stays so.
    if (hadFocus) focusFirst();
    // Comparing as text also notices a changed order or a changed detail of one project.
    const isSame = JSON.stringify(before) === JSON.stringify(state.projects);
    if (isSame) return;
    hooks.onProjects(state.projects);
    await showFocused();
  }

  async function refreshTree() {
    // Goes first, so that folders of removed projects are forgotten before the open ones are read.
    await followProjects();
    const lost = await reload(listings.openFolders());
    // Only a project's own folder is worth an error. A subfolder that could not be listed is
    // passed over.
    const lostProject = lost.find(({ relativePath }) => relativePath === "");
    if (lostProject) throw lostProject.failure;
  }

  async function applyFilesystemSync({ changes = [], root }: FilesystemChangePayload) {
    // Marked before the reload below, which then leaves this project out.
    if (root?.kind === "root-missing") state.missing.add(root.rootId);
    if (root?.kind === "root-restored") {
      state.missing.delete(root.rootId);
      // While its folder was missing, the other panels could not have it.
      const project = projectById(root.rootId);
      if (project && project.id === state.focusedId) hooks.onFocus(project);
    }
    // Removed folders are forgotten before `changedFolders` asks which are open, or it would have
    // them read again.
    for (const { kind, rootId, relativePath } of changes) {
      if (kind === "remove" && relativePath !== "") listings.forget(rootId, relativePath);
    }
    const folders = changedFolders(changes, listings);
    // All open folders of a project that came back are read, as anything may have changed
    // meanwhile. Without `root` the id is undefined and matches none.
    const restored = listings.openFolders().filter(({ rootId }) => rootId === root?.rootId);
    await reload([...folders, ...restored]);
    if (changes.length > 0) hooks.onTreeChanged();
  }

  function clearFilter() {
    parts.filter.value = "";
    parts.filter.focus();
    paint();
  }

  parts.filter.addEventListener("input", paint);
  parts.filter.addEventListener("keydown", (event) => {
    // While text is being composed, Escape and the arrows belong to the input method.
    if (event.isComposing) return;
    if (event.key === "Escape") clearFilter();
    else if (event.key === "ArrowDown") tree.focus();
    else return;
    // Reached only for the two keys handled above; others keep their usual effect in the field.
    event.preventDefault();
  });
  parts.filterClear.addEventListener("click", clearFilter);
  parts.empty.querySelector("button")?.addEventListener("click", openProjectFolder);

  return {
    /** Settles when the first list was shown, or its failure told. */
    ready: attempt(refresh),
    refresh: () => attempt(refresh),
    refreshTree: () => attempt(refreshTree),
    /** Nobody has asked for it: what was told last stays, and so does what is shown. */
    followProjects: () => followProjects().catch(() => undefined),
    /** Somewhere else the user has chosen a project to work on. */
    async focusProject(id: string) {
      // The project may have been registered a moment ago, so the list is read first. A failure
      // goes to the caller, not to the error line.
      await refresh();
      const project = projectById(id);
      // A project that isn't visible has no place in the tree, so only the other panels are told
      // of it.
      if (project?.visible) await focus(project);
      else if (project) hooks.onFocus(project);
    },
    applyFilesystemSync,
    addProject: openProjectFolder,
    /** The editor shows another document. */
    markActive: tree.refresh,
    setGitStatus(
      projectId: string | null,
      entries: readonly GitStatusEntry[] | null,
      totals: GitLineTotals | null = null,
    ) {
      // The marks are worked out once here, not for each row. Null entries give no marks, just as
      // an empty list does.
      state.git = { projectId, entries, totals, marks: indexGitDecorations(entries ?? []) };
      paintGitSummary();
      // The rows are the same and only their look changes, so a full `paint` isn't needed.
      tree.refresh();
    },
  };
}

import type { AgentStatus } from "../../common/agent-status";
import { DOCUMENT_CHANGE_LIMIT } from "../../common/documents";
import { fileKey, type ProjectFileRef, type ProjectSummary } from "../../common/projects";
import type { Panels } from "./panels";

const GIT_DELAY_MS = 180;
const EDIT_DELAY_MS = 200;

export type Workspace = ReturnType<typeof createWorkspace>;
type DocumentEdit = Parameters<typeof vantor.documents.change>[0];

/** Keeps every panel in step with the focused project, the projects, and the open document. */
export function createWorkspace(panels: Panels) {
  let focusedProjectId: string | null = null;
  let lastFocus: Promise<void> = Promise.resolve();
  /**
   * Until then the main process is with the project of the window that the user comes from. It stays
   * there (false) when this one's disk doesn't answer.
   */
  let resumed: Promise<boolean> = Promise.resolve(true);
  let projects: readonly ProjectSummary[] = [];
  let activeDocument: ProjectFileRef | null = null;
  let gitTimer: ReturnType<typeof setTimeout> | undefined;
  let outlineTimer: ReturnType<typeof setTimeout> | undefined;
  /** What is still to be told of each document that was edited. */
  const pendingEdits = new Map<
    string,
    { edit: DocumentEdit; timer: ReturnType<typeof setTimeout> }
  >();

  /** The main process answers a change of focus with the project that has it now. */
  function followFocus(answer: Promise<AgentStatus>) {
    lastFocus = answer.then(
      ({ focusedRootId }) => applyResolved(focusedRootId),
      // Unanswered, the focus stays where it was.
      () => undefined,
    );
    return lastFocus;
  }

  async function noteEditor(document: ProjectFileRef | null): Promise<AgentStatus> {
    const hasResumed = await resumed;
    const status = await vantor.projects.noteEditor(document);
    // Behind another window, the answer names the project of that one.
    const isBehind = !hasResumed || !window.document.hasFocus();
    return isBehind && focusedProjectId !== null
      ? { ...status, focusedRootId: focusedProjectId }
      : status;
  }

  function applyResolved(projectId: string | null) {
    focusedProjectId = projectId;
    // The window is still being built: its panels read the project when they are mounted.
    if (!panels.shell) return;
    panels.chat?.setFocusedProject(projectId);
    panels.security?.refreshProjects(projects);
    panels.mcp?.refreshProjects();
    panels.statusStrip?.refresh();
    panels.git?.setProject();
    panels.editor?.setWorkspace();
    panels.tasks?.refresh();
    panels.languageServices?.refresh();
    panels.workspaceIntel?.refresh();
    panels.estate?.bindActiveProject(projectId);
    panels.memoryPage?.refresh();
  }

  function showProjects(list: readonly ProjectSummary[]) {
    projects = list;
    panels.chat?.setProjects(list);
    panels.git?.setProjects(list, focusedProjectId);
    panels.chat?.refreshWorkspace();
    panels.security?.refreshProjects(list);
    panels.mcp?.refreshProjects();
    panels.editor?.setWorkspace();
  }

  function refreshOutline() {
    const text = activeDocument ? panels.editor?.activeText() : undefined;
    panels.outline?.show(activeDocument?.relativePath, text);
  }

  async function tellEdit(document: string) {
    const pending = pendingEdits.get(document);
    if (!pending) return;
    clearTimeout(pending.timer);
    pendingEdits.delete(document);
    const { rootId, relativePath, text } = pending.edit;
    // Nobody would take it, and sending it keeps the next letters waiting.
    if (text.length > DOCUMENT_CHANGE_LIMIT) return;
    await vantor.documents.change({ rootId, relativePath, text }).catch(() => undefined);
  }

  function scheduleGitRefresh() {
    clearTimeout(gitTimer);
    gitTimer = setTimeout(() => panels.git?.refresh(), GIT_DELAY_MS);
  }

  return {
    focusedProjectId: () => focusedProjectId,
    /** The one that the user has just chosen, also while the main process has not answered yet. */
    async chosenProjectId() {
      await lastFocus;
      return focusedProjectId;
    },
    activeDocument: () => activeDocument,
    projectName: (id: string) => projects.find((project) => project.id === id)?.name,
    followFocus,
    /** The user turns to this window, and may have chosen another project in the last one. */
    resumeFocus() {
      if (focusedProjectId === null) return;
      resumed = vantor.agent.focusGrant({ rootId: focusedProjectId }).then(
        () => true,
        () => false,
      );
    },
    showProjects,
    refreshOutline,
    scheduleGitRefresh,

    showDocument(document: ProjectFileRef | null) {
      activeDocument = document;
      panels.files?.markActive();
      refreshOutline();
      void followFocus(noteEditor(document));
    },
    /** Only the newest text of each document is told. */
    noteEdit(edit: DocumentEdit) {
      const document = fileKey(edit);
      clearTimeout(pendingEdits.get(document)?.timer);
      const timer = setTimeout(() => void tellEdit(document), EDIT_DELAY_MS);
      pendingEdits.set(document, { edit, timer });
      // On its own: the edit is told earlier when a language server is asked about it.
      clearTimeout(outlineTimer);
      outlineTimer = setTimeout(refreshOutline, EDIT_DELAY_MS);
    },
    /** For whoever asks about the document's text: what is pending is told now. */
    tellPendingEdit: (document: ProjectFileRef) => tellEdit(fileKey(document)),
    async refresh() {
      panels.git?.refresh();
      await panels.files?.refreshTree();
    },
  };
}

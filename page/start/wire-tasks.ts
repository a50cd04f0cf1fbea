import { fileNameOf } from "../editor/document-session";
import { mountOutline } from "../intel/outline-view";
import { mountProblems } from "../intel/problems-list";
import { mountTasks } from "../intel/tasks-panel";
import { mountWorkspaceIntel } from "../intel/workspace-intel";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** Tasks and problems, which share what a task has complained about, and what is known of the code. */
export function wireTasks(panels: Panels, workspace: Workspace): void {
  const projects = {
    projectId: workspace.focusedProjectId,
    projectKnown: (id: string) => workspace.projectName(id) !== undefined,
    projectName: (id: string) => workspace.projectName(id) ?? "Folder",
  };
  const problems = mountProblems({
    ...projects,
    async openDiagnostic(projectId, relativePath, line, character) {
      panels.shell?.showEditor();
      const name = fileNameOf(relativePath);
      const isShown = await panels.editor?.openGrantedFile(projectId, relativePath, name);
      if (isShown && line !== null) panels.editor?.revealPosition(line, character ?? 0);
    },
    onEditorDiagnostics: ({ rootId, relativePath, diagnostics }) =>
      panels.editor?.setDocumentDiagnostics(rootId, relativePath, diagnostics),
  });
  const tasks = mountTasks({
    ...projects,
    onDiagnostics(diagnostics) {
      problems.setTaskDiagnostics(diagnostics);
      if (diagnostics.length > 0) panels.shell?.showBottom("problems", { isAskedFor: false });
    },
  });
  panels.tasks = {
    ...tasks,
    refresh() {
      problems.refresh();
      return tasks.refresh();
    },
  };

  panels.outline = mountOutline({
    reveal: (line) => panels.editor?.revealPosition(line - 1, 0),
  });
  workspace.refreshOutline();

  panels.workspaceIntel = mountWorkspaceIntel();
  void panels.workspaceIntel.refresh();
}

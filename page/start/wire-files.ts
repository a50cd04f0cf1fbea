import { askFileName } from "../editor/file-name-prompt";
import { activateEstateProject } from "../estate/estate-activation";
import { mountEstatePage } from "../estate/estate-page";
import type { installProjectAccess } from "../files/access-prompts";
import { mountFiles } from "../files/files-panel";
import { mountKnowledge } from "../knowledge/knowledge-pane";
import { mountManageScope } from "../scope/manage-scope";
import { mountScopeButtons } from "../scope/scope-buttons";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** Reference folders: the chat names them, the editor shows their files. */
export function wireKnowledge(panels: Panels): void {
  panels.knowledge = mountKnowledge({
    onChange: (folders) => panels.chat?.setKnowledge(folders),
    openFile(...file) {
      panels.shell?.showEditor();
      return panels.editor?.openReadOnlyDocument(...file);
    },
    hasOpenFile: (...file) => panels.editor?.hasOpenDocument(...file) ?? false,
    refreshOpenFile: (...file) => panels.editor?.refreshReadOnlyDocument(...file),
  });
}

/** The files of the projects. Settles when the first list is shown. */
export function wireFiles(
  panels: Panels,
  workspace: Workspace,
  onManageAccess: ReturnType<typeof installProjectAccess>["manage"],
): Promise<void> {
  const run = (command: string) => panels.shell?.dispatchCorvendexCommand(command);
  const files = mountFiles(
    {
      openFile(rootId, relativePath, name) {
        panels.shell?.showEditor();
        return panels.editor?.openGrantedFile(rootId, relativePath, name);
      },
      askFileName,
      activeDocument: workspace.activeDocument,
      onTreeChanged: workspace.scheduleGitRefresh,
      onEntryChanged: (change) => panels.editor?.applyFilesystemSync({ changes: [change] }),
      onFocus: (project) =>
        workspace.followFocus(
          project ? vantor.agent.focusGrant({ rootId: project.id }) : vantor.agent.clearFocus(),
        ),
      onProjects: workspace.showProjects,
      onManageScope: () => panels.manageScope?.open("workspace"),
      onManageAccess,
      // Read each time that a menu opens: the panels may be mounted later, or not at all.
      get onFindInFolder() {
        const { git } = panels;
        if (!git) return undefined;
        return (relativePath: string, directory: boolean) => {
          run("searchProject");
          git.focusFolder(relativePath, directory);
        };
      },
      get onSendToChat() {
        return panels.chat?.insertFileMention;
      },
      onOpenSourceControl: () => run("showScm"),
    },
    { startBlank: startsBlank() },
  );
  panels.files = files;
  return files.ready;
}

/** Every window but the first one begins with nothing open. */
export const startsBlank = () => new URLSearchParams(location.search).get("blank") === "1";

export function wireManageScope(panels: Panels): void {
  const refresh = async () => {
    await panels.files?.refresh();
    await panels.knowledge?.refresh();
  };
  panels.manageScope = mountManageScope(refresh);
  mountScopeButtons({ manage: panels.manageScope.open, onAdded: refresh });
}

export function wireEstate(panels: Panels, workspace: Workspace): void {
  const estate = mountEstatePage({
    activeProjectId: workspace.focusedProjectId,
    async onActivate(projectId) {
      const isActive = await activateEstateProject(projectId, {
        focusProject: async (id) => panels.files?.focusProject(id),
        showEditor: () => panels.shell?.showEditor(),
      }).catch(() => false);
      if (isActive) estate.bindActiveProject(projectId);
    },
  });
  panels.estate = estate;
}

/** What other programs change on the disk reaches the tree, the open documents and git. */
export function followFilesystem(panels: Panels, workspace: Workspace): void {
  vantor.fs.onChanged((change) => {
    const shown = panels.files?.applyFilesystemSync(change);
    panels.editor?.applyFilesystemSync(change);
    workspace.scheduleGitRefresh();
    // The next changes wait for that.
    return shown;
  });
}

/** Tells all windows that one is back from a crash. */
export const recoveries = new BroadcastChannel("vantor-recoveries");

/** Windows share the projects, and the main process is with one of them at a time. */
export function followOtherWindows(panels: Panels, workspace: Workspace): void {
  // That one has led the main process to its own project and chat, wherever the user is.
  recoveries.addEventListener("message", () => {
    if (document.hasFocus()) window.dispatchEvent(new Event("focus"));
  });
  window.addEventListener("focus", () => {
    workspace.resumeFocus();
    void panels.files?.followProjects();
  });
}

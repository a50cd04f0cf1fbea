import type { ScopeTab } from "../../common/scope";
import { askFileName } from "../editor/file-name-prompt";
import { activateEstateProject } from "../estate/estate-activation";
import { mountEstatePage } from "../estate/estate-page";
import type { installProjectAccess } from "../files/access-prompts";
import { mountFiles } from "../files/files-panel";
import { mountKnowledge } from "../knowledge/knowledge-pane";
import { addScopeFolder } from "../scope/add-scope-folder";
import { mountManageScope } from "../scope/manage-scope";
import { openSidebarSection } from "../shell/frame/sidebar-sections";
import { requireElement, requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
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
      filter: requireElement("input#files-filter"),
      filterClear: requireElement("button#files-filter-clear"),
      empty: requireElement("#files-empty"),
      manage: requireElement("#manage"),
      tree: requireElement("#tree"),
      error: requireElement("#project-error"),
      git: {
        summary: requireElement("#files-git-summary"),
        disclosure: requireElement("button#files-git-disclosure"),
        count: requireElement("#files-git-count"),
        added: requireElement("#files-git-added"),
        deleted: requireElement("#files-git-deleted"),
        commit: requireElement("button#files-git-commit"),
      },
    },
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
    { startBlank: new URLSearchParams(location.search).get("blank") === "1" },
  );
  panels.files = files;
  return files.ready;
}

export function wireManageScope(panels: Panels): void {
  requireRegion(SINGLE_REGIONS.manageScope);
  const refresh = async () => {
    await panels.files?.refresh();
    await panels.knowledge?.refresh();
  };
  const manageScope = mountManageScope(
    {
      dialog: requireElement("dialog#manage-scope"),
      close: requireElement("button#manage-scope-close"),
      tabs: {
        workspace: requireElement("button#manage-scope-tab-workspace"),
        knowledge: requireElement("button#manage-scope-tab-knowledge"),
      },
      content: requireElement("#manage-scope-content"),
      error: requireElement("#manage-scope-error"),
      summary: requireElement("#manage-scope-summary"),
      cancel: requireElement("button#manage-scope-cancel"),
      save: requireElement("button#manage-scope-save"),
    },
    refresh,
  );
  panels.manageScope = manageScope;

  const places = {
    workspace: {
      shortcut: requireElement("button#files-shortcut-workspace"),
      add: requireElement("button#files-add-folder"),
      error: requireElement("#project-error"),
    },
    knowledge: {
      shortcut: requireElement("button#files-shortcut-knowledge"),
      add: requireElement("button#knowledge-add-folder"),
      error: requireElement("#knowledge-error"),
    },
  };

  /** One at a time, whichever button began it. */
  async function addFolderToScope(tab: ScopeTab) {
    const { add: opener, error } = places[tab];
    const setBusy = (isBusy: boolean) => {
      for (const { add } of Object.values(places)) add.disabled = isBusy;
    };
    setBusy(true);
    error.textContent = "";
    const outcome = await addScopeFolder(tab);
    if (outcome.status === "applied") {
      await refresh();
      openSidebarSection(opener);
    }
    if (outcome.status === "error") {
      error.textContent = outcome.error ?? "Could not add the folder.";
    }
    setBusy(false);
    // A disabled button loses the keyboard.
    if (document.activeElement === document.body) opener.focus();
  }

  for (const tab of ["workspace", "knowledge"] as const) {
    places[tab].shortcut.addEventListener("click", () => manageScope.open(tab));
    places[tab].add.addEventListener("click", () => addFolderToScope(tab));
  }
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

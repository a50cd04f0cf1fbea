import { askCommandPalette } from "../shell/frame/command-palette";
import type { SettingsSection } from "../shell/frame/settings-sections";
import { mountShell, type ShellHooks } from "../shell/frame/shell";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** The frame comes last but for the files: its commands reach into every panel. */
export function wireShell(
  panels: Panels,
  workspace: Workspace,
  toggleWordWrap: () => unknown,
  storedLayout: unknown,
): void {
  const { editor } = panels;
  if (!editor) throw new Error("Missing editor");
  panels.shell = mountShell(storedLayout, editor, {
    addProject: () => panels.files?.addProject(),
    refreshFiles: workspace.refresh,
    onCommandPalette() {
      const context = () => ({
        menuBatch: editor.menuBatchContext(),
        hasProject: workspace.focusedProjectId() !== null,
        taskRunning: panels.tasks?.isTaskRunning() ?? false,
        splitGroupCount: editor.getSplitMenuState().groupCount,
        hasCommand: (command: string) => panels.shell?.hasCommand(command) ?? false,
      });
      return askCommandPalette(context, (id) => panels.shell?.dispatchCorvendexCommand(id));
    },
    onRunTask: () => panels.tasks?.openPicker(),
    onCancelTask: () => vantor.tasks.cancel().catch(() => undefined),
    onNewChat: () => panels.chat?.newChat(),
    onGitOpen: () => panels.git?.refresh(),
    toggleWordWrap,
    onSecurity: () => panels.security?.showSecurityAccess(),
    onSettingsSection: (section) => refreshSection(panels, section),
    onMemoryOpen: (request) => showMemory(panels, request),
    onMemoryClose: () => panels.memoryChrome?.suspend(),
    onEstateOpen: () => panels.estate?.refresh(),
  });
  vantor.memory.onNavigate((reference) => panels.shell?.showMemoryObject(String(reference)));
}

function refreshSection(panels: Panels, section: SettingsSection) {
  if (section === "providers") panels.providers?.refresh();
  // Each turn may have changed how it stands with Jev.
  if (section === "augmentations") panels.augmentations?.refresh();
  if (section === "advanced") panels.providers?.loadPath();
  if (section === "account" || section === "memory") panels.account?.refresh();
  if (section === "memory") panels.memorySettings?.refresh();
  if (section === "language") {
    // The user may have installed a server, as its card says.
    panels.languageServices?.refresh();
    panels.workspaceIntel?.refresh();
  }
  // Agents' turns find out which tools a server has.
  if (section === "mcp") panels.mcp?.refreshProjects();
  // Another window may have changed the secrets, or the folders that agents can reach.
  if (section === "security") void panels.security?.refreshKeyring();
}

type MemoryRequest = Parameters<NonNullable<ShellHooks["onMemoryOpen"]>>[0];

function showMemory({ memoryPage, memoryChrome }: Panels, { reset, reference }: MemoryRequest) {
  if (reset) memoryChrome?.suspend();
  void memoryPage?.searchFor(reference ?? "");
  void memoryChrome?.refresh();
}

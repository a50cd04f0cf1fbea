import type { ShellLayout } from "../../../common/shell-layout";
import type { MenuBatchContext } from "./editor-menu";
import { fieldEditing } from "./field-editing";

export interface SplitMenuState {
  canSplit: boolean;
  canClose: boolean;
  groupCount: number;
}

/** What the menus, the shortcuts and the palette ask of the editor; `?` where it can't do it yet. */
export interface ShellEditor {
  menuBatchContext(): MenuBatchContext;
  getSplitMenuState(): SplitMenuState;
  /** Calls whenever one of the two above may have changed. */
  subscribeMenuState(listener: () => void): unknown;
  /** Does nothing while another of the editor's commands runs. */
  runEditorMenuAction(action: string): unknown;
  save(): unknown;
  closeTab(): unknown;
  goToDefinition?: () => unknown;
  findReferences?: () => unknown;
  formatDocument?: () => unknown;
  goToSymbol?: () => unknown;
  showDependencies?: () => unknown;
  showImpact?: () => unknown;
  openBrowser?: () => unknown;
}

/** What the commands ask of other panels. */
export interface CommandHooks {
  addProject(): unknown;
  refreshFiles?(): unknown;
  onCommandPalette?(): unknown;
  onNewChat?(): unknown;
  onRunTask?(): unknown;
  onCancelTask?(): unknown;
  toggleWordWrap?(): unknown;
  /** The settings' page for it is open. */
  onSecurity?(): unknown;
}

/** What the commands do with the window itself. */
export type ShellCommands = ReturnType<typeof createShellCommands>;

interface ShellActions {
  layout(): ShellLayout;
  update(patch: Partial<ShellLayout>): void;
  focus(destination: string): void;
  showEditor(): void;
  showEstate(): void;
  openSettings(section: "account" | "security"): void;
  openAbout(): void;
  showBottom(tab: ShellLayout["bottomTab"]): void;
  toggleFileExplorer(): void;
  focusSearchRail(): void;
  showGitRail(): void;
  toggleTerminalPanel(): void;
  paintMenuChecks(): void;
}

const EDITOR_ACTIONS = [
  "save-as",
  "save-all",
  "close-all",
  "new-file",
  "open-file",
  "go-to-file",
  "reopen-closed",
  "find",
  "replace",
  "go-to-line",
  "split-editor-right",
  "split-editor-down",
  "close-split",
  "focus-next-split",
];

const EDITING_ACTIONS = [
  "undo",
  "redo",
  "cut",
  "copy",
  "paste",
  "paste-plain",
  "delete",
  "select-all",
];

/**
 * Everything that the menus, the native menu of macOS and the palette can ask for, by name.
 * Nothing is waited for: whoever does the work tells the user how it went.
 */
export function createShellCommands(shell: ShellActions, editor: ShellEditor, hooks: CommandHooks) {
  const toggle = (flag: "agentVisible" | "chatsVisible" | "focusEditor") => {
    shell.update({ [flag]: !shell.layout()[flag] });
    return shell.layout()[flag];
  };

  /** What is typed into a field has nothing to do with the open file. */
  function editWhereTyped(action: string) {
    const field = fieldEditing(document.activeElement);
    if (!field) editor.runEditorMenuAction(action);
    else if (field.enabled[action]) field.run(action);
  }

  const settings = () => shell.openSettings("account");
  const security = () => {
    shell.openSettings("security");
    hooks.onSecurity?.();
  };

  const commands: Record<string, (() => unknown) | undefined> = {
    ...Object.fromEntries(
      EDITOR_ACTIONS.map((action) => [action, () => editor.runEditorMenuAction(action)]),
    ),
    ...Object.fromEntries(EDITING_ACTIONS.map((action) => [action, () => editWhereTyped(action)])),
    save: () => editor.save(),
    "close-tab": () => editor.closeTab(),
    "go-to-definition": editor.goToDefinition,
    "find-references": editor.findReferences,
    "format-document": editor.formatDocument,
    "go-to-symbol": editor.goToSymbol,
    "show-dependencies": editor.showDependencies,
    "show-impact": editor.showImpact,
    browser:
      editor.openBrowser &&
      (() => {
        shell.showEditor();
        editor.openBrowser?.();
      }),

    "add-project": () => hooks.addProject(),
    "refresh-files": () => hooks.refreshFiles?.(),
    "new-chat": () => hooks.onNewChat?.(),
    "command-palette": () => hooks.onCommandPalette?.(),
    "cancel-task": () => hooks.onCancelTask?.(),
    "run-task"() {
      shell.showBottom("tasks");
      hooks.onRunTask?.();
    },
    "word-wrap"() {
      hooks.toggleWordWrap?.();
      shell.paintMenuChecks();
    },

    exit: () => vantor.app.quit(),
    "new-window": () => vantor.app.newWindow(),

    settings,
    security,
    about: shell.openAbout,
    "open-settings": settings,
    "open-security": security,
    "open-about": shell.openAbout,
    estate: shell.showEstate,
    files: shell.toggleFileExplorer,
    terminal: shell.toggleTerminalPanel,
    "search-project": shell.focusSearchRail,
    "source-control": shell.showGitRail,
    "toggle-agent": () => toggle("agentVisible") && shell.focus("agent-prompt"),
    "toggle-chats"() {
      // Focus mode hides them: who asks for them there wants to see them.
      if (!shell.layout().focusEditor) toggle("chatsVisible");
      else shell.update({ focusEditor: false, chatsVisible: true });
    },
    "focus-editor": () => toggle("focusEditor") && shell.focus("editor-host"),
    "toggle-sidebar": () => shell.update({ sidebarVisible: !shell.layout().sidebarVisible }),
    "toggle-bottom": () => shell.update({ bottomVisible: !shell.layout().bottomVisible }),
    "show-terminal": () => shell.showBottom("terminal"),
    "show-problems": () => shell.showBottom("problems"),
    "show-tasks": () => shell.showBottom("tasks"),
    "focus-search"() {
      shell.update({ rail: "search", sidebarVisible: true });
      shell.focus("search-query");
    },
  };

  const find = (command: string) =>
    Object.hasOwn(commands, command) ? commands[command] : undefined;

  return {
    run(command: string) {
      find(command)?.();
    },
    /** False also for what the editor can't do yet. */
    exists: (command: string) => find(command) !== undefined,
  };
}

/*
 * Puts the window's frame together and keeps its parts in step with one shared layout. Clicks,
 * shortcuts, menu choices and palette entries end in layout updates or calls on the centre, and
 * paint redraws the panels, the centre, the menu checks and the memory link from the current
 * layout. The order of mounting matters: state and views come first, then the commands, then the
 * menu that needs them, then an explicit paint, and the bindings last. The returned object lets
 * other code show surfaces, move the keyboard and run commands.
 */
import { isOneOf } from "../../../common/checks";
import { BOTTOM_TABS, type ShellLayout, showsFiles } from "../../../common/shell-layout";
import { bindFieldHistory } from "../field-history";
import { findElement } from "../page-regions";
import { forgetSelectedSecrets } from "../selected-secret";
import { mountAppMenu } from "./app-menu";
import { type CenterHooks, createCenterSurfaces } from "./center-surfaces";
import { createLayoutState } from "./layout-state";
import { createLayoutView } from "./layout-view";
import { mountMemoryLink } from "./memory-link";
import { paletteCommand } from "./palette-commands";
import { bindPanelResizers } from "./panel-resizers";
import { type CommandHooks, createShellCommands, type ShellEditor } from "./shell-commands";
import { bindShellShortcuts } from "./shell-shortcuts";
import { bindSidebarSections } from "./sidebar-sections";

export interface ShellHooks extends CommandHooks, CenterHooks {
  /**
   * Called once the Git rail has been asked for, before its refresh button gets the keyboard.
   */
  onGitOpen?(): unknown;
}

export type Shell = ReturnType<typeof mountShell>;

/** What has the keyboard while there is no terminal or no open file: the first that can take it. */
const WAYS_TO_ONE: Partial<Record<string, readonly string[]>> = {
  "terminal-host": ["terminal-open"],
  "editor-host": ["tree", "search-query", "search-back", "git-back", "agent-prompt"],
};
const BOTTOM_FOCUS = { terminal: "terminal-host", problems: "lsp-problems", tasks: "task-list" };

/** The window's frame: its panels, what its centre shows, and the commands that change both. */
export function mountShell(stored: unknown, editor: ShellEditor, hooks: ShellHooks) {
  const layout = createLayoutState(stored, paint);
  const showLayout = createLayoutView();
  const center = createCenterSurfaces(layout, paint, hooks);

  // Must not run before menu and refreshMemoryLink have been assigned further down: reading either
  // constant earlier throws.
  function paint() {
    showLayout(layout.current);
    center.paint();
    menu.paintChecks();
    refreshMemoryLink();
    // What has just been hidden takes no more keys.
    if (document.activeElement?.closest("[hidden]")) focus("editor-host");
  }

  // Tries the element itself, then its substitutes in order, and passes over those that are
  // absent, inside something hidden, or disabled. With "terminal-host" hidden, "terminal-open" is
  // next. If none fits, the keyboard stays where it is.
  function focus(id: string) {
    for (const name of [id, ...(WAYS_TO_ONE[id] ?? [])]) {
      const wanted = document.getElementById(name);
      if (!wanted || wanted.closest("[hidden]") || wanted.matches(":disabled")) continue;
      wanted.focus();
      return;
    }
  }

  /** What nobody has asked for leaves the keyboard to whoever types elsewhere. */
  function showBottom(bottomTab: ShellLayout["bottomTab"], { isAskedFor = true } = {}) {
    // Has to be read before the update, because a repaint may hide the focused element and move
    // the keyboard out of the panel.
    const hasKeyboard = document.activeElement?.closest("#bottom-panel") != null;
    layout.update({ bottomVisible: true, bottomTab });
    if (isAskedFor || hasKeyboard) focus(BOTTOM_FOCUS[bottomTab]);
  }

  function hideBottom() {
    if (layout.current.bottomVisible) layout.update({ bottomVisible: false });
  }

  function toggleTerminalPanel() {
    const { bottomVisible, bottomTab } = layout.current;
    // Hides the panel only if the terminal is what it shows; with the problems open, the same
    // command switches to the terminal instead.
    if (bottomVisible && bottomTab === "terminal") hideBottom();
    else showBottom("terminal");
  }

  function showRail(rail: "files" | "search" | "git") {
    center.leaveMemory();
    layout.update({ rail, sidebarVisible: true, focusEditor: false });
  }

  // Files already on show are hidden again, and the keyboard is not sent to the tree. While
  // focusEditor is set, the first branch wins whatever the rail says, so the command then opens
  // the files and never closes them.
  function toggleFileExplorer() {
    if (layout.current.focusEditor) {
      layout.update({ focusEditor: false, sidebarVisible: true, rail: "files" });
    } else if (showsFiles(layout.current)) {
      layout.update({ sidebarVisible: false });
      return;
    } else {
      showRail("files");
    }
    focus("tree");
  }

  const commands = createShellCommands(
    {
      ...center,
      // A function, so that a command sees the layout of the moment it runs and not the one from
      // mounting.
      layout: () => layout.current,
      update: layout.update,
      focus,
      openAbout: () => findElement("dialog#about-vantor")?.showModal(),
      showBottom,
      toggleFileExplorer,
      focusSearchRail() {
        showRail("search");
        focus("search-query");
      },
      showGitRail() {
        showRail("git");
        hooks.onGitOpen?.();
        focus("git-refresh");
      },
      toggleTerminalPanel,
      // Wrapped because the menu is built from these commands and doesn't exist yet; the name is
      // looked up only when a command calls this.
      paintMenuChecks: () => menu.paintChecks(),
    },
    editor,
    hooks,
  );
  const menu = mountAppMenu({ editor, layout: () => layout.current, commands });
  const refreshMemoryLink = mountMemoryLink(center.showMemory);
  paint();

  bindFieldHistory();
  forgetSelectedSecrets();
  bindShellShortcuts(editor, commands.run);
  bindSidebarSections();
  bindPanelResizers(layout);
  followNativeMenu(commands.run);

  const onClick = (place: string, action: () => void) =>
    findElement(place)?.addEventListener("click", action);
  onClick("#title-terminal", toggleTerminalPanel);
  onClick("#title-chats", () => commands.run("toggle-chats"));
  onClick("#title-settings", () => center.openSettings("account"));
  for (const surface of ["estate", "memory", "settings"]) {
    onClick(`#${surface}-back`, center.showEditor);
  }
  for (const tab of document.querySelectorAll<HTMLElement>("[data-bottom]")) {
    tab.addEventListener("click", () => {
      // The attribute is free text in the markup, so a value outside BOTTOM_TABS is ignored.
      if (isOneOf(tab.dataset.bottom, BOTTOM_TABS)) showBottom(tab.dataset.bottom);
    });
  }

  const { showEditor, revealEditor, showMemory, showMemoryObject, openSettings } = center;
  return {
    showEditor,
    revealEditor,
    showMemory,
    showMemoryObject,
    openSettings,
    showBottom,
    hideBottom,
    focusEditor: () => focus("editor-host"),
    hasCommand: commands.exists,
    /** Runs an entry of the palette. */
    dispatchCorvendexCommand: (id: string) => commands.run(paletteCommand(id) ?? ""),
  };
}

/** The native menu of macOS tells its choices one by one: `onNewFile` stands for "new-file". */
function followNativeMenu(runCommand: (command: string) => void) {
  for (const [name, subscribe] of Object.entries(vantor.menu)) {
    // Dropping the first two letters turns `onGoToFile` into "GoToFile"; a hyphen before each
    // capital but the first, then lower case, gives "go-to-file". A name that matches no command
    // does nothing when chosen.
    const command = name
      .slice(2)
      .replace(/(?!^)[A-Z]/g, (letter) => `-${letter}`)
      .toLowerCase();
    subscribe(() => runCommand(command));
  }
}

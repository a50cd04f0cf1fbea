/*
 * Joins the window's panels, the surface in its centre and the commands that change them. The
 * settings section and whether the memory or the estate is open are kept here as plain variables,
 * while the rest of the state lies in the layout. An action changes that state first and then gets
 * it painted, directly or through the layout's update, and paint brings the page in line with it.
 * Shortcuts, the app menu, the native menu and the palette share one runCommand. Hooks tell the
 * caller what has opened, closed or changed.
 */
import { isOneOf } from "../../common/checks";
import { BOTTOM_TABS, type ShellLayout } from "../../common/shell-layout";
import { mountAppMenu } from "./app-menu";
import { type CenterSurface, resolveCenterSurface } from "./layout-sizes";
import { createLayoutState } from "./layout-state";
import { createLayoutView, press } from "./layout-view";
import { mountMemoryLink } from "./memory-link";
import { findElement, requireElement } from "./page-regions";
import { paletteCommand } from "./palette-commands";
import { bindPanelResizers } from "./panel-resizers";
import { focusSettings, mountSettingsSections, type SettingsSection } from "./settings-sections";
import {
  type ShellHooks as CommandHooks,
  createShellCommands,
  type ShellActions,
  type ShellEditor,
} from "./shell-commands";
import { bindShellShortcuts } from "./shell-shortcuts";
import { bindSidebarSections } from "./sidebar-sections";

/**
 * The same object goes on to createShellCommands, hence the extension. Nothing in mountShell waits
 * for what these hooks return.
 */
export interface ShellHooks extends CommandHooks {
  /**
   * Called from within a paint, the first one included, so it can run before mountShell has
   * returned.
   */
  onCenterSurfaceChange?(center: CenterSurface): void;
  onGitOpen?(): unknown;
  onSettingsSection?(section: SettingsSection): unknown;
  /** `reset`: the memory opens; else it is open already and shows another reference. */
  onMemoryOpen?(request: { reset: boolean; reference?: string }): unknown;
  /**
   * Called while the memory still counts as open; the centre changes just after.
   */
  onMemoryClose?(): unknown;
  onEstateOpen?(): unknown;
}

export type Shell = ReturnType<typeof mountShell>;

/** The window's frame: its panels, what its centre shows, and the commands that change both. */
export function mountShell(stored: unknown, editor: ShellEditor, hooks: ShellHooks) {
  // paint is handed over before menu, showSection and refreshMemoryLink are assigned. Run before
  // that it would throw, so the first paint stands below all three.
  const layout = createLayoutState(stored, paint);
  let settingsSection: SettingsSection = "account";
  let memoryOpen = false;
  let estateOpen = false;
  // The centre last told to the hook. Undefined differs from every surface, so the first paint
  // reports too; later ones report a change and nothing else.
  let reportedCenter: CenterSurface | undefined;

  const showLayout = createLayoutView();
  const centers: [CenterSurface, HTMLElement][] = [
    ["editor", requireElement("#editor-region")],
    ["memory", requireElement("#memory-region")],
    ["estate", requireElement("#estate-region")],
    ["settings", requireElement("#settings-region")],
  ];

  function paint() {
    showLayout(layout.current);
    const center = resolveCenterSurface({ estateOpen, memoryOpen, rail: layout.current.rail });
    for (const [surface, region] of centers) region.hidden = surface !== center;
    if (center !== reportedCenter) {
      reportedCenter = center;
      hooks.onCenterSurfaceChange?.(center);
    }
    press("#memory-link", memoryOpen);
    showSection(settingsSection);
    menu.paintChecks();
    refreshMemoryLink();
  }

  // An id that isn't on the page does nothing, and an element within something hidden gets no
  // focus. The way round by "terminal-open" is taken once at most, since that id has no fallback
  // of its own.
  function focus(id: string) {
    const wanted = document.getElementById(id);
    if (!wanted?.closest("[hidden]")) wanted?.focus();
    // Without a terminal the way to the first one.
    else if (id === "terminal-host") focus("terminal-open");
  }

  /** Every centre but the settings leaves their rail. */
  function showCenter(next: { memory?: boolean; estate?: boolean }) {
    // Both flags are set before the update or paint below, which reads them. One that is left out
    // becomes false, so opening the memory closes the estate and the other way round.
    memoryOpen = next.memory ?? false;
    estateOpen = next.estate ?? false;
    if (layout.current.rail === "settings") layout.update({ rail: "files" });
    else paint();
  }

  function showEditor() {
    // Has to come before showCenter, which clears the flag that is asked here.
    if (memoryOpen) hooks.onMemoryClose?.();
    showCenter({});
  }

  function openMemoryCenter(reference?: string) {
    showCenter({ memory: true });
    hooks.onMemoryOpen?.(reference ? { reset: true, reference } : { reset: true });
  }

  function showMemory() {
    if (memoryOpen) showEditor();
    else openMemoryCenter();
  }

  // Blank text does nothing. With the memory closed, " a1 " opens it with reset true and the
  // reference "a1"; with it open, the same text is sent with reset false and the centre stays as
  // it is.
  function showMemoryObject(text: string) {
    const reference = text.trim();
    if (reference === "") return;
    if (memoryOpen) hooks.onMemoryOpen?.({ reset: false, reference });
    else openMemoryCenter(reference);
  }

  function showEstate() {
    showCenter({ estate: true });
    hooks.onEstateOpen?.();
  }

  // For a choice within the settings: the rail stays, so a paint is enough. openSettings also has
  // to switch the rail and close the other centres.
  function selectSection(section: SettingsSection) {
    settingsSection = section;
    paint();
    focusSettings();
    hooks.onSettingsSection?.(section);
  }

  function openSettings(section: SettingsSection) {
    if (memoryOpen) hooks.onMemoryClose?.();
    memoryOpen = false;
    estateOpen = false;
    settingsSection = section;
    layout.update({ rail: "settings" });
    focusSettings();
    hooks.onSettingsSection?.(section);
  }

  function showBottom(bottomTab: ShellLayout["bottomTab"]) {
    // The update goes first, since focus passes over whatever is still hidden.
    layout.update({ bottomVisible: true, bottomTab });
    focus({ terminal: "terminal-host", problems: "lsp-problems", tasks: "task-list" }[bottomTab]);
  }

  function hideBottom() {
    if (layout.current.bottomVisible) layout.update({ bottomVisible: false });
  }

  function toggleTerminalPanel() {
    const { bottomVisible, bottomTab } = layout.current;
    // A panel that is visible with another tab is switched to the terminal, not hidden.
    if (bottomVisible && bottomTab === "terminal") hideBottom();
    else showBottom("terminal");
  }

  function showRail(rail: "files" | "search" | "git") {
    if (memoryOpen) showEditor();
    layout.update({ rail, sidebarVisible: true });
  }

  function toggleFileExplorer() {
    const { sidebarVisible, focusEditor, rail } = layout.current;
    // Hides the sidebar unless it shows the search or git: from those, the first call leads to the
    // files and the next one hides them. While focusEditor is set nothing is hidden; that mode
    // ends and the files appear, whatever sidebarVisible says.
    if (!focusEditor && sidebarVisible && rail !== "search" && rail !== "git") {
      layout.update({ sidebarVisible: false });
      return;
    }
    if (focusEditor) layout.update({ focusEditor: false, sidebarVisible: true, rail: "files" });
    else showRail("files");
    focus("tree");
  }

  const actions: ShellActions = {
    layout: () => layout.current,
    update: layout.update,
    focus,
    showEditor,
    showEstate,
    openSettings,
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
    // Wrapped in a function because menu is built further down from runCommand, which itself needs
    // these actions.
    paintMenuChecks: () => menu.paintChecks(),
  };
  const runCommand = createShellCommands(actions, editor, hooks);
  const menu = mountAppMenu({ editor, layout: actions.layout, runCommand });
  const showSection = mountSettingsSections(selectSection);
  const refreshMemoryLink = mountMemoryLink(showMemory);
  paint();

  bindShellShortcuts(editor, runCommand);
  bindSidebarSections();
  bindPanelResizers(layout);

  const onClick = (place: string, action: () => void) =>
    findElement(place)?.addEventListener("click", action);
  onClick("#title-terminal", toggleTerminalPanel);
  onClick("#title-chats", () => layout.update({ chatsVisible: !layout.current.chatsVisible }));
  onClick("#title-settings", () => openSettings("account"));
  onClick("#memory-configure", () => openSettings("memory"));
  for (const center of ["estate", "memory", "settings"]) onClick(`#${center}-back`, showEditor);
  for (const tab of document.querySelectorAll<HTMLElement>("[data-bottom]")) {
    tab.addEventListener("click", () => {
      // The attribute is free text, so a value that is no known tab is ignored.
      if (isOneOf(tab.dataset.bottom, BOTTOM_TABS)) showBottom(tab.dataset.bottom);
    });
  }
  followNativeMenu(runCommand);

  return {
    showEditor,
    showMemory,
    showMemoryObject,
    openSettings,
    showBottom,
    hideBottom,
    /** Runs an entry of the palette. */
    dispatchCorvendexCommand: (id: string) => runCommand(paletteCommand(id) ?? ""),
  };
}

/** The native menu of macOS tells its choices one by one: `onNewFile` stands for "new-file". */
function followNativeMenu(runCommand: (command: string) => void) {
  for (const [name, subscribe] of Object.entries(vantor.menu)) {
    // The first two letters go, then each capital but the leading one gets a hyphen: "onNewFile"
    // becomes "NewFile", "New-File" and "new-file". Capitals in a row are split one by one, so a
    // name ending in "URL" would end in "u-r-l".
    const command = name
      .slice(2)
      .replace(/(?!^)[A-Z]/g, (letter) => `-${letter}`)
      .toLowerCase();
    subscribe(() => runCommand(command));
  }
}

/*
 * Puts the editor together: first the area that holds tabs and panes, then the groups of commands
 * that work on it, then the visible parts such as minimap, preview and tab strip. Keys, menus and
 * clicks lead to those commands, which share the one area. Drawing goes through render, which
 * passes it on to chrome, surface and find bar. Many callbacks name constants that are declared
 * further down, so they may run only once the building is done.
 */
import { type EditorView, tooltips } from "@codemirror/view";
import type { LspDiagnostic } from "../../common/language-diagnostics";
import { elements } from "../shell/elements";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import { closePopupMenu } from "../shell/popup-menu";
import { createBrowserTabs } from "./browser-tabs";
import { createCloseCommands } from "./close-commands";
import { createDiagramTabs } from "./diagram-tabs";
import { createDiskChanges } from "./disk-changes";
import { createDocumentPreview } from "./document-preview";
import { fileText } from "./document-state";
import { createEditorArea, type EditorHooks } from "./editor-area";
import { createEditorChrome } from "./editor-chrome";
import { createEditorMenuActions } from "./editor-menus";
import type { EditorPreferences } from "./editor-preferences";
import { createEditorStatus } from "./editor-status";
import { createEditorSurface } from "./editor-surface";
import { mountEditorFindBar } from "./find-bar";
import { createKeptTabs } from "./kept-tabs";
import { createLanguageCommands } from "./language-commands";
import { languageFeatures } from "./language-features";
import { matchMarks } from "./match-marks";
import { mountMinimap } from "./minimap";
import { createNavigateCommands } from "./navigate-commands";
import { createOpenCommands } from "./open-commands";
import { isEditable, isPreviewable } from "./preview-mode";
import { createReadOnlyTabs } from "./read-only-tabs";
import { contextMenuItems, rightClickMenu } from "./right-click-menu";
import { createSaveCommands } from "./save-commands";
import { createSplitCommands } from "./split-commands";
import { createSymbolCommands } from "./symbol-commands";
import { createTabMenu } from "./tab-menu";
import { createTabStrip } from "./tab-strip";

export type Editor = ReturnType<typeof mountEditor>;

/** Builds the editor, once for the page. What it returns is all that other panels may do with it. */
export function mountEditor(hooks: EditorHooks) {
  requireRegion(SINGLE_REGIONS.editorLayout);
  const parts = elements({
    host: "#editor-host",
    preview: "#editor-preview",
    previewToggle: "button#preview-toggle",
    markdownToggle: "button#markdown-toggle",
    /** Outside of the panes, which would cut off a list of completions. */
    tooltips: "#editor-tooltips",
  });
  // Whatever isn't "light", a missing attribute too, counts as dark.
  const appearance = document.documentElement.dataset.theme === "light" ? "light" : "dark";

  // The commands are wrapped in functions because saving, findBar, minimap and the others get
  // their values only below. Passing saving.save itself would throw here, as a const can't be read
  // before its line has run. For the same reason createEditorArea must not call render, onTyped or
  // a command while it is still building.
  const area = createEditorArea({
    status: createEditorStatus(),
    hooks,
    appearance,
    shared: [
      tooltips({ parent: parts.tooltips }),
      rightClickMenu(openRightClickMenu),
      matchMarks(() => findBar.isOpen()),
      languageFeatures({
        documentOf: (view) => area.documentIn(view),
        tellPendingEdit: hooks.beforeLanguageRequest,
        jump: (target) => languages.jumpToDefinition(target),
      }),
    ],
    commands: {
      save: () => void saving.save(),
      goToLine: () => void navigation.goToLine(),
      goToSymbol: () => void symbols.goToSymbol(),
      pastePlain: () => void menus.runEditorMenuAction("paste-plain"),
      splitRight: () => splits.splitEditorRight(),
      find: () => openFindBar(false),
      replace: () => openFindBar(true),
      findNext: (direction) => findBar.find(direction),
      findReferences: () => void languages.findReferences(),
      formatDocument: () => void languages.formatDocument(),
    },
    render,
    onTyped(change) {
      minimap.follow(change);
      hooks.onUnsavedChange();
    },
  });
  const { tabs, panes } = area;

  // Whatever takes another's functions has to come after it: navigation needs opening, the
  // language and symbol commands also need navigation.revealPosition, and the kept tabs need
  // browsers.
  const opening = createOpenCommands(area);
  const closing = createCloseCommands(area);
  const saving = createSaveCommands(area);
  const splits = createSplitCommands(area);
  const disk = createDiskChanges(area);
  const readOnly = createReadOnlyTabs(area, opening);
  const navigation = createNavigateCommands(area, opening);
  const languages = createLanguageCommands(area, opening, navigation.revealPosition);
  const symbols = createSymbolCommands(area, opening, navigation.revealPosition);
  const diagrams = createDiagramTabs(area, opening);
  const browsers = createBrowserTabs(area);
  const kept = createKeptTabs(area, opening, browsers);

  const menus = createEditorMenuActions(area, {
    "save-all": saving.saveAllDirty,
    "close-all": () => closing.closeTabs(tabs.all),
    find: () => openFindBar(false),
    replace: () => openFindBar(true),
    "go-to-line": navigation.goToLine,
    "go-to-file": navigation.goToFile,
    "reopen-closed": opening.reopenClosedEditor,
    "new-file": opening.newFile,
    "open-file": opening.openFile,
    "save-as": saving.saveAs,
    "split-editor-right": splits.splitEditorRight,
    "split-editor-down": splits.splitEditorDown,
    "close-split": splits.closeSplit,
    "focus-next-split": splits.focusNextSplit,
  });

  const findBar = mountEditorFindBar({
    focused: () => panes.focused.view,
    // A pane without a view adds nothing to the list: with text in the primary pane alone, it has
    // one entry.
    all: () => [panes.primary, panes.secondary].flatMap(({ view }) => view ?? []),
    stepInHistory: panes.stepInHistory,
  });
  const minimap = mountMinimap({
    primary: () => panes.primary.view,
    appearance,
  });
  const preview = createDocumentPreview({
    onExpand: diagrams.openDiagramTab,
    onLink: (href) => area.run(() => diagrams.followLink(href)),
    onCloseDiagram: () => void closing.closeTab(),
  });
  const surface = createEditorSurface(area, minimap, preview);
  const strip = createTabStrip({
    // A selected tab also takes the keyboard into the editor. onStep below only selects, so the
    // focus isn't sent there.
    onSelect(tab) {
      area.select(tab);
      area.focus();
    },
    onStep: area.select,
    onClose: closing.closeTab,
    onMenu: createTabMenu(area, closing),
    onNewFile: opening.newFile,
    onWheel: closePopupMenu,
  });
  function onReload() {
    // At once: by the time a slow disk has answered, the user may type elsewhere.
    area.focus();
    void area.run(disk.reload);
  }
  const chrome = createEditorChrome(area, strip, onReload);

  // An open find bar follows the tab that can be edited, and is hidden when there is none.
  // onUnsavedChange is told without a look at whether any text has changed, so a call of it proves
  // no change.
  function render() {
    chrome.render();
    surface.render();
    if (findBar.isOpen()) area.editableTab ? findBar.sync() : findBar.hide();
    hooks.onUnsavedChange();
  }

  function openFindBar(replace: boolean) {
    if (!area.editableTab) return;
    hooks.onFocus();
    findBar.open(replace);
  }

  // The pane is focused first, since neither the menu's context nor the chosen action is told
  // which view was clicked. Any view but the secondary one counts as the primary. The tab is noted
  // only after that, so that the check at the end compares the tab that was clicked.
  async function openRightClickMenu({ clientX, clientY }: MouseEvent, view: EditorView) {
    panes.focus(view === panes.secondary.view ? panes.secondary : panes.primary);
    const { tab } = panes.focused;
    const items = contextMenuItems(menus.menuBatchContext());
    // Whole numbers only: a click at 120.4, 88.5 opens the menu at 120, 89.
    const [x, y] = [Math.round(clientX), Math.round(clientY)];
    const chosen = await vantor.editor.contextMenu({ x, y, items });
    // A file that was read meanwhile may have taken its place.
    if (chosen !== null && panes.focused.tab === tab) await menus.runEditorMenuAction(chosen);
  }

  // Keys that the patch leaves out keep their value. The preview ends only when the minimap goes
  // from off to on: a patch with showMinimap true while it is on already leaves the preview as it
  // is. That is done before the preferences are set, so that a drawing they cause finds the
  // source.
  function applyEditorSettings(patch: Partial<EditorPreferences>) {
    const before = area.preferences;
    const { active } = tabs;
    // Its source is what the overview shows.
    if (patch.showMinimap && !before.showMinimap && active) active.preview = false;
    // Asked beforehand, because an element that gets hidden loses the keyboard, and afterwards
    // nobody could tell that the preview had it.
    const hadKeyboard = parts.preview.contains(document.activeElement);
    area.setPreferences({ ...before, ...patch });
    if (hadKeyboard && parts.preview.hidden) area.focus();
  }

  // Whoever sends the keyboard to the editor means the text that had it last.
  parts.host.addEventListener("focus", () => panes.focused.view?.focus());
  // Scroll events of inner elements don't bubble. Only by capturing can the host hear those of the
  // text areas within it.
  parts.host.addEventListener("scroll", minimap.syncViewport, { capture: true, passive: true });
  // The click only passes on the wish, with the value turned round. The preference itself is set
  // in applyEditorSettings.
  parts.previewToggle.addEventListener("click", () => {
    if (tabs.active) hooks.onEditorPreference({ showMinimap: !area.preferences.showMinimap });
  });
  // The preview is refreshed before the drawing, and only when it is being turned on. Tabs that
  // have no rendered form are left alone.
  parts.markdownToggle.addEventListener("click", () => {
    const { active } = tabs;
    if (!active || !isPreviewable(active)) return;
    active.preview = !active.preview;
    if (active.preview) preview.refresh(active);
    area.render();
    area.focus();
  });
  // Anyone on the page can send this event with any detail, so its shape is checked. A missing or
  // null detail becomes an empty object, and the event is then ignored like one whose title isn't
  // a string.
  document.addEventListener("vantor-open-diagram", ({ detail }: CustomEventInit<unknown>) => {
    const { title, source } = (detail ?? {}) as Record<string, unknown>;
    if (typeof title === "string" && typeof source === "string") {
      diagrams.openDiagramTab(title, source);
    }
  });
  // Area and minimap each got the appearance when they were built, so each has to be told of a new
  // one.
  document.addEventListener("vantor-theme", ({ detail }: CustomEventInit<unknown>) => {
    if (detail !== "dark" && detail !== "light") return;
    area.setAppearance(detail);
    minimap.setAppearance(detail);
  });
  // The first drawing, possible only now that chrome, surface and findBar have their values.
  area.render();

  // Of two entries with the same name the later one wins. A new name in one of these groups can
  // thus replace another, and one in menus would replace even the save or find written out above
  // it.
  return {
    ...readOnly,
    ...splits,
    ...navigation,
    ...symbols,
    ...languages,
    ...browsers,
    ...kept,
    setDocumentDiagnostics: (rootId: string, relativePath: string, items: LspDiagnostic[]) =>
      area.setDiagnostics({ rootId, relativePath }, items),
    save: saving.save,
    saveAs: saving.saveAs,
    // The answer comes from the tabs and not from the saving: it is false after a cancelled dialog
    // or a failed save, and also when the user typed on while the text was being written.
    async saveAll(): Promise<boolean> {
      await saving.saveAllDirty();
      return !saving.hasUnsavedChanges();
    },
    hasUnsavedChanges: saving.hasUnsavedChanges,
    reload: disk.reload,
    applyFilesystemSync: disk.applyFilesystemSync,
    openGrantedFile: opening.openGrantedFile,
    openFile: opening.openFile,
    newFile: opening.newFile,
    reopenClosedEditor: opening.reopenClosedEditor,
    // Takes no argument, so whatever a caller passes along doesn't reach closeTab, unlike in the
    // tab strip, which hands the function on as it is.
    closeTab: () => closing.closeTab(),
    confirmLeaving: closing.confirmLeaving,
    find: () => openFindBar(false),
    ...menus,
    subscribeMenuState: area.commandState.subscribeMenuState,
    applyEditorSettings,
    setWorkspace: area.render,
    setBrokerLocked: chrome.setBrokerLocked,
    /** Why something that the user asked for elsewhere can't be shown here. */
    showProblem: (text: string) => area.status.setFeedback(text, "error"),
    // Built from text and newline just as a save request is. Undefined stands for no tab, or one
    // that can't be edited, such as a diagram, a picture or a read-only text.
    activeText(): string | undefined {
      const { active } = tabs;
      if (!active || !isEditable(active)) return undefined;
      return fileText(active.session.current, active.session.newline);
    },
  };
}

import type { Extension } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { LspDiagnostic } from "../../common/language-diagnostics";
import type { ProjectFileRef } from "../../common/projects";
import { safeProductMessage } from "../shell/error-texts";
import { requireElement } from "../shell/page-regions";
import { userText } from "../shell/user-text";
import { createCommandState } from "./command-state";
import { createLintMarks } from "./diagnostics";
import {
  type DocumentIdentity,
  type DocumentSession,
  isGrantedFile,
  isUntitled,
} from "./document-session";
import { fileText } from "./document-state";
import { changedLooks, type EditorLooks } from "./editor-looks";
import { createEditorPanes, type TypedChange } from "./editor-panes";
import { defaultEditorPreferences, type EditorPreferences } from "./editor-preferences";
import { createEditorStates, type EditorCommands, grammarChange } from "./editor-state";
import type { EditorStatus } from "./editor-status";
import type { EditorAppearance } from "./editor-theme";
import { keepFilePreview } from "./file-preview";
import { hasText, isEditable, isRendered, isView } from "./preview-mode";
import {
  type EditorSplitState,
  initialEditorSplitState,
  secondaryTab,
  syncPrimarySplitTab,
} from "./split-groups";
import { noteSymbols } from "./symbol-feed";
import { createTabList, type EditorTab, hasUnsavedText, type TabConflict } from "./tab-list";

export interface DocumentEdit extends ProjectFileRef {
  /** Put together when it is read, which takes a while for a large text. */
  readonly text: string;
}

/** What the rest of the page learns from the editor. */
export interface EditorHooks {
  /** "Folder" for a root that is no project. */
  projectName(rootId: string): string;
  /** A project document, or null for anything else. */
  onActiveChange(document: ProjectFileRef | null): void;
  onLastClosed(): void;
  /** The editor is about to take the keyboard: what hides it has to give way. */
  onFocus(): void;
  onSaved(): void;
  /** A document has a file of its own now, which may be new. */
  onSavedAs(file: ProjectFileRef): void;
  onEditorPreference(patch: Partial<EditorPreferences>): void;
  /** Other tabs are open, or another text is unsaved. */
  onUnsavedChange(): void;
  /** Of project documents alone. */
  onDocumentEdit(edit: DocumentEdit): void;
  /** Settles when the language server can know what was typed last. */
  beforeLanguageRequest(document: ProjectFileRef): Promise<void>;
}

interface EditorAreaInput {
  status: EditorStatus;
  hooks: EditorHooks;
  commands: Omit<EditorCommands, "stepInHistory">;
  /** For every editor. */
  shared: Extension;
  appearance: EditorAppearance;
  /** Draws all that stands around the texts. */
  render(): void;
  onTyped(change: TypedChange): void;
}

export type EditorArea = ReturnType<typeof createEditorArea>;

/** The open tabs and the views that show them. Every command of the editor works on these. */
export function createEditorArea(input: EditorAreaInput) {
  const { status, hooks } = input;
  /** Shows rendered documents in place of the text. */
  const preview = requireElement("#editor-preview");
  const tabs = createTabList();
  const commandState = createCommandState();
  const lintMarks = createLintMarks();
  const panes = createEditorPanes({ onEdit, onChange: commandState.notifyMenuState });
  const states = createEditorStates({
    commands: { ...input.commands, stepInHistory: panes.stepInHistory },
    onUpdate: panes.onUpdate,
    shared: input.shared,
  });
  let { appearance } = input;
  let preferences = defaultEditorPreferences;
  let split: EditorSplitState<EditorTab> = initialEditorSplitState();

  function tellText(tab: EditorTab) {
    const document = projectDocument(tab);
    const { current, newline } = tab.session;
    if (!document) return;
    hooks.onDocumentEdit({
      ...document,
      get text() {
        return fileText(current, newline);
      },
    });
  }

  function onEdit(tab: EditorTab, change: TypedChange) {
    tellText(tab);
    input.onTyped(change);
    // Most letters change nothing around the text.
    if (hasUnsavedText(tab) !== tab.unsaved) render();
  }

  function render() {
    for (const tab of tabs.all) tab.unsaved = hasUnsavedText(tab);
    input.render();
  }

  function stateFor(session: DocumentSession, readOnly: boolean) {
    const looks = currentLooks();
    if (readOnly) return states.readOnly(session, looks);
    const state = states.editable(session, looks);
    return state.update({ effects: lintMarks.effects(state, session.identity) }).state;
  }

  function paintLintMarks(tab: EditorTab) {
    if (!isEditable(tab)) return;
    const view = [panes.primary, panes.secondary].find((pane) => pane.tab === tab)?.view;
    panes.configure(tab, lintMarks.effects((view ?? tab).state, tab.session.identity));
  }

  function currentLooks(): EditorLooks {
    const { wordWrap, showWhitespace } = preferences;
    return { appearance, wordWrap, showWhitespace };
  }

  function applyLooks() {
    for (const tab of tabs.all) panes.configure(tab, changedLooks(currentLooks()));
  }

  /** Shows the active tab, and what the secondary pane has to show beside it. */
  function show() {
    const tab = tabs.active;
    status.clearFeedback();
    split = tab && !isView(tab) ? syncPrimarySplitTab(split, tab) : initialEditorSplitState();
    if (tab && hasText(tab)) panes.show(panes.primary, tab);
    else panes.clear(panes.primary);
    const beside = secondaryTab(split);
    if (beside && hasText(beside)) panes.show(panes.secondary, beside);
    else panes.clear(panes.secondary);
    render();
    hooks.onActiveChange((tab && projectDocument(tab)) ?? null);
    if (tab) noteSymbols(tab);
    commandState.notifyMenuState();
  }

  /** What the rest of the page knows of a document has changed. */
  function showDocument(tab: EditorTab) {
    if (tab === tabs.active) show();
    else render();
  }

  return {
    tabs,
    panes,
    status,
    hooks,
    /** To whoever follows the text as it stands here. */
    tellText,
    commandState,
    show,
    render,

    makeTab(session: DocumentSession, { readOnly = false } = {}): EditorTab {
      const state = stateFor(session, readOnly);
      // A new page is empty: it begins with its source.
      const preview = session.filePreview !== undefined && session.current.doc.length > 0;
      return { session, state, preview, readOnly, unsaved: false };
    },
    add(tab: EditorTab) {
      tabs.add(tab);
      tabs.activate(tab);
      show();
    },
    /** The one in the focused pane, while its text is seen there and can be changed. */
    get editableTab(): EditorTab | undefined {
      const { tab } = panes.focused;
      return !tab || !isEditable(tab) || (tabs.active && isRendered(tabs.active)) ? undefined : tab;
    },
    /** The keyboard goes to what the active tab shows. */
    focus() {
      const { active } = tabs;
      hooks.onFocus();
      if (active && isRendered(active)) preview.focus();
      else panes.focus(panes.primary);
    },
    select(tab: EditorTab) {
      if (tab === tabs.active) return;
      tabs.activate(tab);
      show();
    },
    /** The document was read anew: the tab starts over with it, without the old undo history. */
    replaceDocument(tab: EditorTab, session: DocumentSession) {
      tab.session = keepFilePreview(tab.session, session);
      delete tab.conflict;
      panes.replaceState(tab, stateFor(session, tab.readOnly));
      showDocument(tab);
    },
    /** The document belongs to another file now. */
    moveDocument(tab: EditorTab, identity: DocumentIdentity) {
      tab.session = { ...tab.session, identity };
      panes.configure(tab, grammarChange(identity.name));
      paintLintMarks(tab);
      showDocument(tab);
    },
    /** What a language server says about a file takes the place of what it said before. */
    setDiagnostics(file: ProjectFileRef, items: readonly LspDiagnostic[]) {
      lintMarks.keep(file, items);
      const tab = tabs.find(file);
      if (tab) paintLintMarks(tab);
    },
    /** The project document that can be edited in a view. */
    documentIn(view: EditorView): ProjectFileRef | undefined {
      const tab = [panes.primary, panes.secondary].find((pane) => pane.view === view)?.tab;
      return tab && projectDocument(tab);
    },
    setConflict(tab: EditorTab, conflict: TabConflict | undefined) {
      if (conflict) tab.conflict = conflict;
      else delete tab.conflict;
      render();
    },

    get split() {
      return split;
    },
    setSplit(next: EditorSplitState<EditorTab>) {
      split = next;
    },

    get preferences() {
      return preferences;
    },
    setPreferences(next: EditorPreferences) {
      preferences = next;
      applyLooks();
      render();
    },
    setAppearance(next: EditorAppearance) {
      appearance = next;
      applyLooks();
    },

    /** Runs what a user asked for; a failure is told in the status line. */
    async run(task: () => unknown): Promise<void> {
      try {
        await task();
      } catch (failure) {
        status.setFeedback(safeProductMessage(userText(failure)), "error");
      }
    },
  };
}

/** Nothing for whatever agents, language servers and the file tree don't know by a path. */
function projectDocument({ session, readOnly }: EditorTab): ProjectFileRef | undefined {
  const { rootId, relativePath } = session.identity;
  if (readOnly || isUntitled(session.identity) || isGrantedFile(session.identity)) return undefined;
  return { rootId, relativePath };
}

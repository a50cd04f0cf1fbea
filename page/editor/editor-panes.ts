import {
  Annotation,
  type ChangeSet,
  type EditorState,
  type StateCommand,
  type StateEffect,
  type Text,
  Transaction,
} from "@codemirror/state";
import { EditorView, type ViewUpdate } from "@codemirror/view";
import { elements } from "../shell/elements";
import { withCurrent } from "./document-session";
import { enterTransaction, stepInHistory } from "./document-state";
import { lineChanges } from "./line-changes";
import type { EditorTab } from "./tab-list";

/** The change was made in the tab's other view, and the document has it already. */
const passedOn = Annotation.define<true>();
/** An undo or redo, which the document has taken already. It had this text before. */
const fromHistory = Annotation.define<Text>();

interface EditorPane {
  host: HTMLElement;
  /** There while the pane shows a text. */
  view?: EditorView;
  tab?: EditorTab;
}

/** What a view did to the text of a document. */
export interface TypedChange {
  before: Text;
  changes: ChangeSet;
  after: Text;
}

interface EditorPanesHooks {
  onEdit(tab: EditorTab, change: TypedChange): void;
  /** A text or a selection has changed. */
  onChange(): void;
}

/** The two live views. How they share a document stands in `document-state.ts`. */
export function createEditorPanes(hooks: EditorPanesHooks) {
  const hosts = elements({ primary: "#editor-host", secondary: "#editor-host-secondary" });
  const primary: EditorPane = { host: hosts.primary };
  const secondary: EditorPane = { host: hosts.secondary };
  const panes = [primary, secondary];
  let focused = primary;
  turnTo(primary);

  function turnTo(pane: EditorPane) {
    focused = pane;
    for (const each of panes) {
      each.host.parentElement?.toggleAttribute("data-current", each === pane);
    }
  }

  for (const pane of panes) {
    for (const event of ["mousedown", "focusin"]) {
      pane.host.addEventListener(event, () => turnTo(pane));
    }
    pane.host.addEventListener("focusin", () => queueMicrotask(() => placeCaret(pane)));
  }

  function show(pane: EditorPane, tab: EditorTab) {
    if (pane.view && pane.tab === tab) return;
    keepPlace(pane);
    // The other pane may show it as well, and then has the newer text.
    const state = panes.find((other) => other.tab === tab)?.view?.state ?? tab.state;
    pane.tab = tab;
    if (pane.view) {
      pane.view.setState(state);
      if (!tab.scroll) pane.view.scrollDOM.scrollTo(0, 0);
    } else {
      pane.view = new EditorView({ state, parent: pane.host });
    }
    if (tab.scroll) pane.view.dispatch({ effects: tab.scroll });
  }

  function clear(pane: EditorPane) {
    if (focused === pane) turnTo(primary);
    if (!pane.view) return;
    keepPlace(pane);
    const { hasFocus } = pane.view;
    pane.view.destroy();
    delete pane.view;
    delete pane.tab;
    if (hasFocus) primary.view?.focus();
  }

  function onUpdate(update: ViewUpdate) {
    const { view, transactions, changes: typed, docChanged, selectionSet } = update;
    const tab = panes.find((pane) => pane.view === view)?.tab;
    if (!tab || transactions.some((transaction) => transaction.annotation(passedOn))) return;
    const undone = transactions[0]?.annotation(fromHistory);
    const before = undone ?? tab.session.current.doc;
    for (const transaction of transactions) {
      const { changes, selection } = transaction;
      if (!transaction.annotation(fromHistory) && (!changes.empty || selection)) {
        tab.session = withCurrent(tab.session, enterTransaction(tab.session.current, transaction));
      }
      if (changes.empty) continue;
      const other = panes.find((pane) => pane.tab === tab && pane.view !== view);
      other?.view?.dispatch({ changes, annotations: passedOn.of(true) });
    }
    if (docChanged) hooks.onEdit(tab, { before, changes: typed, after: tab.session.current.doc });
    if (docChanged || selectionSet) hooks.onChange();
  }

  return {
    primary,
    secondary,
    /** The one that commands act on. */
    get focused() {
      return focused;
    },
    focus(pane: EditorPane) {
      turnTo(pane);
      pane.view?.focus();
    },
    show,
    clear,
    onUpdate,

    stepInHistory(view: EditorView, command: StateCommand): boolean {
      const tab = panes.find((pane) => pane.view === view)?.tab;
      const step = tab && stepInHistory(tab.session.current, command);
      if (!step) return false;
      tab.session = withCurrent(tab.session, step.state);
      const userEvent = step.annotation(Transaction.userEvent);
      view.dispatch({
        changes: step.changes,
        ...(step.selection && { selection: step.selection }),
        ...(userEvent && { userEvent }),
        annotations: fromHistory.of(step.startState.doc),
        scrollIntoView: true,
      });
      return true;
    },

    /** For what no text depends on: looks, grammar, marks. */
    configure(tab: EditorTab, effects: StateEffect<unknown> | readonly StateEffect<unknown>[]) {
      const showing = panes.filter((pane) => pane.tab === tab);
      for (const { view } of showing) view?.dispatch({ effects });
      if (showing.length === 0) tab.state = tab.state.update({ effects }).state;
    },

    /** The tab holds another text now. Caret and scrolling stay at the lines where they were. */
    replaceState(tab: EditorTab, state: EditorState) {
      for (const { view } of panes.filter((pane) => pane.tab === tab)) {
        if (!view) continue;
        const changes = lineChanges(view.state.doc, state.doc);
        const scroll = view.scrollSnapshot().map(changes);
        view.setState(withSelectionOf(view.state, state, changes));
        view.dispatch({ effects: scroll ?? [] });
      }
      const changes = lineChanges(tab.state.doc, state.doc);
      tab.scroll = tab.scroll?.map(changes);
      tab.state = withSelectionOf(tab.state, state, changes);
    },
  };
}

/**
 * Whoever has clicked in a dialog has taken the browser's caret there, and only the keyboard comes
 * back by itself. What is typed before the view notices would go to the start of the text.
 */
function placeCaret({ view }: EditorPane) {
  if (!view?.hasFocus) return;
  const { anchor, head } = view.state.selection.main;
  const [start, end] = [view.domAtPos(anchor), view.domAtPos(head)];
  getSelection()?.setBaseAndExtent(start.node, start.offset, end.node, end.offset);
}

function keepPlace({ view, tab }: EditorPane) {
  if (!view || !tab) return;
  tab.state = view.state;
  tab.scroll = view.scrollSnapshot();
}

function withSelectionOf(before: EditorState, state: EditorState, changes: ChangeSet) {
  return state.update({ selection: before.selection.map(changes) }).state;
}

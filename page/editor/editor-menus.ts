/*
 * Carries out named menu actions on the focused pane and gathers the facts by which menus are
 * enabled. An action is looked up among the commands first, then as copy or select-all, and as a
 * text action only while there is an editable tab. Clipboard access is asynchronous, so cut and
 * paste check after the wait that the editor is still the one they started from.
 */
import { deleteCharForward, redo, redoDepth, undo, undoDepth } from "@codemirror/commands";
import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { MenuBatchContext } from "../shell/frame/editor-menu";
import type { EditorArea } from "./editor-area";
import { withoutNul } from "./editor-state";

/** What the menus, the palette and the right click do with the editor that has the focus. */
export function createEditorMenuActions(area: EditorArea, commands: Record<string, () => unknown>) {
  const { tabs, panes } = area;

  const textActions: Record<string, (view: EditorView) => unknown> = {
    // The history lies in the tab's session and not in the view, so a step goes through the panes,
    // which update both.
    undo: (view) => panes.stepInHistory(view, undo),
    redo: (view) => panes.stepInHistory(view, redo),
    delete: deleteCharForward,
    cut,
    paste,
    "paste-plain": paste,
  };

  async function copy({ state }: EditorView) {
    const text = selectedText(state);
    // With nothing selected the clipboard keeps what it had, and the false result stops a cut from
    // deleting.
    if (text !== "") await vantor.clipboard.writeText(text);
    return text !== "";
  }

  async function cut(view: EditorView) {
    const { state } = view;
    // Typed into or showing another text by now, it has nothing there that was copied.
    if ((await copy(view)) && view.state === state) {
      view.dispatch(state.replaceSelection(""), { userEvent: "delete.cut" });
    }
  }

  async function paste(view: EditorView) {
    const { tab } = panes.focused;
    const text = withoutNul(await vantor.clipboard.readText().catch(() => ""));
    // Both checks are needed: a pane keeps its view when it turns to another tab, and two panes
    // can show the same tab in different views.
    if (text === "" || panes.focused.tab !== tab || panes.focused.view !== view) return;
    // Read after the wait, so the text lands at the present selection and keeps what was typed
    // meanwhile.
    const { state } = view;
    view.dispatch(state.replaceSelection(state.toText(text)), {
      scrollIntoView: true,
      userEvent: "input.paste",
    });
  }

  function menuBatchContext(): MenuBatchContext {
    const { view } = panes.focused;
    const document = area.editableTab?.session.current;
    return {
      commandRunning: area.commandState.commandRunning,
      tabCount: tabs.all.length,
      editable: document !== undefined,
      selectionEmpty: view?.state.selection.main.empty ?? true,
      undoDepth: document ? undoDepth(document) : 0,
      redoDepth: document ? redoDepth(document) : 0,
      closedStackSize: tabs.closedCount(),
    };
  }

  async function runEditorMenuAction(action: string): Promise<void> {
    if (area.commandState.commandRunning) return;
    // Own keys only, or a name such as "toString" would find an inherited function.
    if (Object.hasOwn(commands, action)) {
      await commands[action]?.();
      return;
    }
    const { view } = panes.focused;
    if (!view) return;
    if (action === "copy") await copy(view);
    else if (action === "select-all") view.dispatch({ selection: wholeText(view.state) });
    else if (area.editableTab && Object.hasOwn(textActions, action))
      await textActions[action]?.(view);
    else return;
    // Reached once an action was carried out; unknown names and commands have returned before.
    area.hooks.onFocus();
    view.focus();
  }

  return { menuBatchContext, runEditorMenuAction };
}

function wholeText({ doc }: EditorState) {
  return { anchor: 0, head: doc.length };
}

/** Of every caret, each on lines of its own. */
function selectedText(state: EditorState) {
  // With ranges 0–3, 5–5 and 8–10 two pieces are joined by one line break; the bare caret at 5
  // adds no empty line.
  return state.selection.ranges
    .filter(({ empty }) => !empty)
    .map(({ from, to }) => state.sliceDoc(from, to))
    .join(state.lineBreak);
}

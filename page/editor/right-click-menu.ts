/*
 * Says what the editor's right-click menu offers and when it opens. The press of the button comes
 * first and notes the selection, then the contextmenu event restores it and calls open, whose
 * owner can ask contextMenuItems for the entries.
 */
import type { EditorSelection, Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import type { ContextMenuEntry } from "../../common/platform";
import { editorMenuBatchEnabled, type MenuBatchContext } from "../shell/frame/editor-menu";

const SECONDARY_BUTTON = 2;

/**
 * The label isn't only for show: editorMenuBatchEnabled is asked by it, so a new wording can
 * change what is enabled.
 */
const ACTIONS = [
  ["undo", "Undo"],
  ["redo", "Redo"],
  "separator",
  ["cut", "Cut"],
  ["copy", "Copy"],
  ["paste", "Paste"],
  ["delete", "Delete"],
  "separator",
  ["select-all", "Select All"],
] as const;

/** Whether there is something to paste is for the main process to say. */
export function contextMenuItems(context: MenuBatchContext): ContextMenuEntry[] {
  return ACTIONS.map((entry) => {
    if (entry === "separator") return { type: "separator" };
    const [id, label] = entry;
    // What can't be changed can still be copied.
    const enabled =
      id === "copy"
        ? !context.commandRunning && !context.selectionEmpty
        : id === "select-all"
          ? !context.commandRunning
          : editorMenuBatchEnabled(label, context);
    return { type: "item", id, label, enabled };
  });
}

/** Opens a menu at a right click. A click into a selection keeps it. */
export function rightClickMenu(open: (event: MouseEvent, view: EditorView) => void): Extension {
  let clicked: EditorSelection | undefined;
  return [
    EditorView.domEventObservers({
      mousedown(event, view) {
        const { selection } = view.state;
        const { from, to, empty } = selection.main;
        const at = event.button === SECONDARY_BUTTON ? view.posAtCoords(event) : null;
        // Both ends count as inside: with 10 to 20 selected, a click at 20 keeps the selection and
        // one at 21 doesn't.
        const isInside = at !== null && !empty && from <= at && at <= to;
        clicked = isInside ? selection : undefined;
      },
    }),
    EditorView.domEventHandlers({
      contextmenu(event, view) {
        // Restored before open, which looks at the selection, and then forgotten, so that a menu
        // opened without a click brings back no old one.
        if (clicked) view.dispatch({ selection: clicked });
        clicked = undefined;
        event.preventDefault();
        event.stopPropagation();
        open(event, view);
        return true;
      },
    }),
  ];
}

/*
 * Checks which editor menu items are enabled in a given state of the editor. Each case lists the
 * fields that differ from an editor with nothing open, together with the full set of labels
 * expected to be enabled.
 */
import { expect, test } from "vitest";
import {
  EDITOR_MENU_BATCH_LABELS,
  editorMenuBatchEnabled,
  type MenuBatchContext,
} from "./editor-menu";

const NOTHING_OPEN: MenuBatchContext = {
  commandRunning: false,
  tabCount: 0,
  editable: false,
  selectionEmpty: true,
  undoDepth: 0,
  redoDepth: 0,
  closedStackSize: 0,
};
const ALWAYS = ["New File", "New Window", "Open File…", "Exit", "Go to File…"];
/**
 * These need a text that can be changed, but neither a selection nor any undo history.
 */
const EDITABLE = ["Save As…", "Paste", "Paste Plain Text", "Select All", "Replace…", "Go to Line…"];

test.each<[string, Partial<MenuBatchContext>, string[]]>([
  ["nothing is open", {}, ALWAYS],
  ["a command runs", { commandRunning: true, tabCount: 1, editable: true, undoDepth: 1 }, []],
  ["an editor was closed", { closedStackSize: 1 }, [...ALWAYS, "Reopen Closed Editor"]],
  [
    "a text that can't be changed has a selection",
    { tabCount: 1, selectionEmpty: false, undoDepth: 1 },
    [...ALWAYS, "Save All", "Close All Files"],
  ],
  [
    "a new text is edited",
    { tabCount: 1, editable: true, undoDepth: 1 },
    [...ALWAYS, ...EDITABLE, "Undo", "Save All", "Close All Files"],
  ],
  [
    "text is selected after an undo",
    { tabCount: 1, editable: true, redoDepth: 1, selectionEmpty: false },
    [...ALWAYS, ...EDITABLE, "Redo", "Cut", "Copy", "Delete", "Save All", "Close All Files"],
  ],
])("offers what is possible while %s", (_case, context, expected) => {
  // All labels are tried, so an item that is wrongly enabled fails the case just as a missing one
  // does.
  const enabled = Object.values(EDITOR_MENU_BATCH_LABELS).filter((label) =>
    editorMenuBatchEnabled(label, { ...NOTHING_OPEN, ...context }),
  );
  // Compared as sets because the expected lists are grouped by condition, not in the order of the
  // labels.
  expect(new Set(enabled)).toEqual(new Set(expected));
});

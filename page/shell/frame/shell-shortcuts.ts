import { closeCommandPicker } from "./command-palette";
import { editorMenuBatchEnabled } from "./editor-menu";
import { matchMenuAccelerator } from "./keyboard-shortcuts";
import type { ShellEditor } from "./shell-commands";

/** Chords that count wherever the keyboard is, with the menu item whose state they share. */
const SHORTCUTS: readonly (readonly [chord: string, command: string, menuItem?: string])[] = [
  ["Mod+P", "go-to-file", "Go to File…"],
  ["Mod+Shift+T", "reopen-closed", "Reopen Closed Editor"],
  ["Mod+N", "new-file", "New File"],
  ["Mod+O", "open-file", "Open File…"],
  ["Mod+Shift+O", "add-project"],
  ["Mod+W", "close-tab"],
  ["Mod+S", "save"],
  ["Mod+Shift+S", "save-as", "Save As…"],
  ["Mod+Shift+P", "command-palette"],
  ["Mod+Shift+L", "new-chat"],
  ["Mod+Shift+K", "security"],
  ["Mod+Shift+F", "search-project"],
  ["Mod+`", "terminal"],
  ["Mod+\\", "split-editor-right"],
];

export function bindShellShortcuts(editor: ShellEditor, runCommand: (command: string) => void) {
  function isPossible(command: string, menuItem?: string) {
    // Behind a dialog nobody sees what happens. The palette gives way, though not to these two.
    const needsNoDialog = ["close-tab", "save"].includes(command);
    const inTheWay = needsNoDialog ? "dialog:modal" : "dialog:modal:not(#command-palette)";
    if (document.querySelector(inTheWay)) return false;
    const context = editor.menuBatchContext();
    if (menuItem) return editorMenuBatchEnabled(menuItem, context);
    if (command !== "split-editor-right") return true;
    return editor.getSplitMenuState().canSplit && !context.commandRunning;
  }

  document.addEventListener("keydown", (event) => {
    // The editor and the dialogs come first.
    if (event.defaultPrevented) return;
    const found = SHORTCUTS.find(
      ([chord, command, menuItem]) =>
        matchMenuAccelerator(event, chord) && isPossible(command, menuItem),
    );
    if (!found) return;
    event.preventDefault();
    const [, command] = found;
    // The palette shows these keys, and its own closes it.
    if (command !== "command-palette") closeCommandPicker();
    runCommand(command);
  });
}

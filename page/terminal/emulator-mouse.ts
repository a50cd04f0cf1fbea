/*
 * Connects mouse selection and the right button of one terminal with the clipboard. Both ways of
 * copying end in copySelection, while pasting goes through pasteText, which strips control
 * characters first.
 */
import type { Terminal } from "@xterm/xterm";
import type { TerminalPreferences } from "../../common/terminal-preferences";
import { el } from "../shell/element";
import { basicContextMenuItems, bindNativeContextMenu } from "../shell/native-context-menu";
import { pasteText } from "./pasting";

/** Copies what is selected, where the user wants that, and opens the menu of the right button. */
export function bindMouse(
  terminal: Terminal,
  element: HTMLElement,
  mode: () => TerminalPreferences["mouse"],
): void {
  terminal.onSelectionChange(() => {
    // The mode is asked for at each change, so a new setting applies without binding again.
    if (mode() === "highlight-copy") void copySelection(terminal.getSelection());
  });
  bindNativeContextMenu(
    element,
    () => terminal.getSelection(),
    ({ clientX, clientY }, selected) => showContextMenu(terminal, selected, clientX, clientY),
  );
}

async function showContextMenu(terminal: Terminal, selectedText: string, x: number, y: number) {
  // An unreadable clipboard counts as empty, which turns canPaste off.
  const clipboard = await vantor.clipboard.readText().catch(() => "");
  const chosen = await vantor.editor
    .contextMenu({
      x: Math.round(x),
      y: Math.round(y),
      items: basicContextMenuItems("terminal", {
        hasSelection: selectedText !== "",
        canPaste: clipboard !== "",
        hasContent: terminal.buffer.active.length > 0,
      }),
    })
    .catch(() => null);
  if (chosen === "copy") await copySelection(selectedText);
  else if (chosen === "paste") pasteText(terminal, clipboard);
  else if (chosen === "select-all") terminal.selectAll();
  // Reached after a dismissed or failed menu too, so the keyboard returns to the terminal in each
  // case.
  terminal.focus();
}

/** In silence: whoever selects something may only want to read it. */
async function copySelection(text: string) {
  // Clearing a selection is also a change; without this check it would overwrite the clipboard
  // with nothing.
  if (text === "") return;
  try {
    await vantor.clipboard.writeText(text);
  } catch {
    // execCommand copies the document's current selection, so the text has to sit in an attached,
    // selected field for a moment.
    const area = el("textarea", { value: text });
    document.body.append(area);
    area.select();
    document.execCommand("copy");
    area.remove();
  }
}

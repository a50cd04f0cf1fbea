import type { Terminal } from "@xterm/xterm";

/** All but tabs and line ends. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
const CONTROLS = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g;

/**
 * Shells run nothing of a paste before its end, which a mark tells them. A copied text may hold that
 * mark itself, or a Ctrl+C, and then a command that would run at once.
 */
export function pasteText(terminal: Terminal, text: string): void {
  terminal.paste(text.replace(CONTROLS, ""));
}

/** Before the emulator takes it as it is. */
export function bindPaste(terminal: Terminal, element: HTMLElement): void {
  element.addEventListener(
    "paste",
    (event) => {
      event.preventDefault();
      event.stopPropagation();
      pasteText(terminal, event.clipboardData?.getData("text/plain") ?? "");
    },
    { capture: true },
  );
}

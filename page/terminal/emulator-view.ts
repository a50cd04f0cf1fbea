import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { Terminal } from "@xterm/xterm";
import { TERMINAL_SIZE, type TerminalSize } from "../../common/terminal";
import type { TerminalPreferences } from "../../common/terminal-preferences";
import { el } from "../shell/element";
import { emulatorTheme, terminalPalette } from "./colour-themes";
import { bindMouse } from "./emulator-mouse";
import { bindPaste } from "./pasting";
import { bindScreenReader } from "./screen-reader";
import { installStyleNonce } from "./style-nonce";

const DEFAULT_FONTS = "Menlo, Consolas, monospace";
const SCROLLBACK_LINES = 2000;
/**
 * Each of these does something as often as the program says, and the window waits for it: to lines, or
 * within one. More often than there is room is never meant.
 */
const REPEATED_ON_LINES = ["L", "M", "S", "T"];
const REPEATED_IN_LINE = ["b", "I", "Z"];
/** They set, tell and reset colours of the palette, one after the other: a long list takes minutes. */
const PALETTE_COMMANDS = [4, 104];
const MAX_PALETTE_LENGTH = 10_000;
/** All of these share a place with the sign before them, and a place with thousands takes for ever. */
const ENDLESS_SIGN = /([\p{M}\p{Cf}\u1160-\u11ff]{32})[\p{M}\p{Cf}\u1160-\u11ff]+/gu;

/** One emulator in a container of its own. Several lie in the panel, and one of them is shown. */
export interface EmulatorView {
  readonly element: HTMLElement;
  readonly terminal: Terminal;
  /** Fills the container and answers the size; nothing while that has none. */
  fit(): TerminalSize | undefined;
  /** Settles when it is shown. */
  write(text: string): Promise<void>;
  applyPreferences(): void;
  /** After a change of the letters: what is drawn is drawn anew. */
  redraw(): void;
  dispose(): void;
}

export function createEmulatorView(
  host: HTMLElement,
  preferences: () => TerminalPreferences,
): EmulatorView {
  installStyleNonce();
  const element = el("div", { className: "terminal-view" });
  host.append(element);
  const terminal = new Terminal({
    ...optionsFor(preferences()),
    scrollback: SCROLLBACK_LINES,
    // The widths of signs count as such.
    allowProposedApi: true,
  });
  const fitting = new FitAddon();
  terminal.loadAddon(fitting);
  // Without it emoji get half of their room, and shells put the cursor elsewhere.
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = "11";
  const ignoreAbove = (room: () => number) => (final: string) =>
    terminal.parser.registerCsiHandler({ final }, ([times]) => Number(times) > room());
  REPEATED_ON_LINES.forEach(ignoreAbove(() => terminal.rows));
  REPEATED_IN_LINE.forEach(ignoreAbove(() => terminal.cols));
  for (const command of PALETTE_COMMANDS) {
    terminal.parser.registerOscHandler(command, ({ length }) => length > MAX_PALETTE_LENGTH);
  }
  terminal.open(element);
  // The browser would write down what an input method types, to restore it after a crash: also a
  // password.
  terminal.textarea?.setAttribute("autocomplete", "off");
  bindMouse(terminal, element, () => preferences().mouse);
  bindPaste(terminal, element);
  void bindScreenReader(terminal);

  function applyPreferences() {
    const { showScrollbar, theme } = preferences();
    Object.assign(terminal.options, optionsFor(preferences()));
    const { background, foreground } = terminalPalette(theme);
    element.classList.toggle("without-scrollbar", !showScrollbar);
    element.style.setProperty("--terminal-surface", background);
    element.style.setProperty("--terminal-fg", foreground);
  }
  applyPreferences();

  return {
    element,
    terminal,
    applyPreferences,
    fit() {
      const wanted = fitting.proposeDimensions();
      if (!wanted || !(wanted.cols >= TERMINAL_SIZE.minCols)) return undefined;
      const { maxCols, maxRows } = TERMINAL_SIZE;
      if (wanted.cols <= maxCols && wanted.rows <= maxRows) fitting.fit();
      else terminal.resize(Math.min(wanted.cols, maxCols), Math.min(wanted.rows, maxRows));
      return { cols: terminal.cols, rows: terminal.rows };
    },
    write: (text) =>
      new Promise((resolve) => terminal.write(text.replace(ENDLESS_SIGN, "$1"), resolve)),
    redraw() {
      terminal.clearTextureAtlas();
      terminal.refresh(0, terminal.rows - 1);
    },
    dispose() {
      terminal.dispose();
      element.remove();
    },
  };
}

function optionsFor(preferences: TerminalPreferences) {
  const { cursor, cursorBlink, font, fontSize, lineHeight, theme } = preferences;
  return {
    cursorBlink,
    cursorStyle: cursor,
    fontSize,
    fontFamily: font === DEFAULT_FONTS ? font : `'${font}', ${DEFAULT_FONTS}`,
    lineHeight: lineHeight / 100,
    theme: emulatorTheme(theme),
  };
}

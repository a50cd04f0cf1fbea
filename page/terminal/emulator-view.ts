import { FitAddon } from "@xterm/addon-fit";
import { Terminal } from "@xterm/xterm";
import { TERMINAL_SIZE, type TerminalSize } from "../../common/terminal";
import type { TerminalPreferences } from "../../common/terminal-preferences";
import { el } from "../shell/element";
import { emulatorTheme, terminalPalette } from "./colour-themes";
import { bindMouse } from "./emulator-mouse";
import { installStyleNonce } from "./style-nonce";

const DEFAULT_FONTS = "Menlo, Consolas, monospace";
const SCROLLBACK_LINES = 2000;
/** What these do is done as often as the program says, and the window waits for it. */
const REPEATING = ["b", "I", "L", "M", "S", "T", "Z"];
const MAX_REPEATS = 1000;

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
  const terminal = new Terminal({ ...optionsFor(preferences()), scrollback: SCROLLBACK_LINES });
  const fitting = new FitAddon();
  terminal.loadAddon(fitting);
  for (const final of REPEATING) {
    terminal.parser.registerCsiHandler({ final }, ([times]) => Number(times) > MAX_REPEATS);
  }
  terminal.open(element);
  bindMouse(terminal, element, () => preferences().mouse);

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
    write: (text) => new Promise((resolve) => terminal.write(text, resolve)),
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
    ...{ cursorBlink, cursorStyle: cursor, fontSize },
    fontFamily: font === DEFAULT_FONTS ? font : `'${font}', ${DEFAULT_FONTS}`,
    lineHeight: lineHeight / 100,
    theme: emulatorTheme(theme),
  };
}

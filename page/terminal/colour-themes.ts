/*
 * Holds the terminal's colour palettes and turns the chosen one into the theme object that
 * xterm.js takes. A theme id is looked up first, with the first palette as fallback, and the
 * palette's two colour strings are then split into named entries. Those entries are matched by
 * position alone, so the order of names and the order of colours have to stay in step.
 */
import type { ITheme } from "@xterm/xterm";
import type { TerminalPreferences } from "../../common/terminal-preferences";

/**
 * The nth colour in normal and in bright belongs to the nth name here. These are also the keys
 * xterm.js expects in a theme, so neither order nor spelling can change alone.
 */
const ANSI_NAMES = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"] as const;

interface TerminalPalette {
  id: TerminalPreferences["theme"];
  label: string;
  background: string;
  foreground: string;
  /** Only for the preview. */
  muted: string;
  cursor: string;
  selection: string;
  selectionForeground: string;
  /** The eight colours in their order, and then their bright forms. */
  normal: string;
  /**
   * Eight colours with exactly one space between them: a doubled space would count as an empty
   * colour and shift those after it by one name.
   */
  bright: string;
}

/**
 * The tuple type demands at least one entry, which lets PALETTES[0] serve as a fallback without a
 * check. Putting another palette first changes what unknown ids are shown with.
 */
export const PALETTES: readonly [TerminalPalette, ...TerminalPalette[]] = [
  {
    id: "ansi-native",
    label: "ANSI / Native",
    background: "#0C0C0C",
    foreground: "#CCCCCC",
    muted: "#9A9A9A",
    cursor: "#FFFFFF",
    selection: "#264F78",
    selectionForeground: "#FFFFFF",
    normal: "#0C0C0C #E74856 #16C60C #F9F1A5 #3B78FF #D670D6 #61D6D6 #CCCCCC",
    bright: "#8E949E #E74856 #16C60C #F9F1A5 #6CB6FF #D670D6 #61D6D6 #F2F2F2",
  },
  {
    id: "monokai",
    label: "Monokai",
    background: "#272822",
    foreground: "#F8F8F2",
    muted: "#A6A69C",
    cursor: "#F8F8F2",
    selection: "#49483E",
    selectionForeground: "#F8F8F2",
    normal: "#1E1F1C #FF6B9D #A6E22E #E6DB74 #82AAFF #AE81FF #66D9EF #F8F8F2",
    bright: "#C2BCA6 #FF5C8A #C4F05A #FFF09A #8BE9FD #C7A0FF #A1EFE4 #FFFFFF",
  },
  {
    id: "bespin",
    label: "Bespin",
    background: "#2A211C",
    foreground: "#F8F8F8",
    muted: "#A89A90",
    cursor: "#FFAA00",
    selection: "#493A31",
    selectionForeground: "#F8F8F8",
    normal: "#1D1713 #FF3A83 #55E439 #F6F080 #8CC8F0 #C792EA #6ED7D9 #F8F8F8",
    bright: "#C4B4AA #FF6FA5 #82F269 #FFF3A8 #A8DCFF #DCABFF #91F0F0 #FFFFFF",
  },
  {
    id: "choco",
    label: "Choco",
    background: "#1E1612",
    foreground: "#EADBC8",
    muted: "#C4A990",
    cursor: "#D88A4B",
    selection: "#443128",
    selectionForeground: "#EADBC8",
    normal: "#17100D #EF837A #B0D66F #F0C36A #91BADE #D29BB9 #90CBC3 #EADBC8",
    bright: "#A89078 #FF9A92 #C6E888 #FFD48A #B0D4F2 #E8B8D4 #B0E4DC #FFF3E3",
  },
  {
    id: "zenburn",
    label: "Zenburn",
    background: "#3F3F3F",
    foreground: "#DCDCCC",
    muted: "#B7C7C7",
    cursor: "#DCDCCC",
    selection: "#5F5F5F",
    selectionForeground: "#DCDCCC",
    normal: "#262626 #E0A8A8 #B7D7B7 #F0DFAF #A8E0E3 #E8A8D4 #B0F0F0 #DCDCCC",
    bright: "#9FBFB0 #F0C0C0 #D4F0D4 #F8F3C0 #C4F4F6 #F0C0E4 #D0F8F8 #FFFFFF",
  },
  {
    id: "twilight",
    label: "Twilight",
    background: "#141414",
    foreground: "#F8F8F8",
    muted: "#B0A8B0",
    cursor: "#CDA869",
    selection: "#333333",
    selectionForeground: "#F8F8F8",
    normal: "#0D0D0D #E58A6A #AFC58A #E6C685 #A8B8D8 #C4A8C6 #9FC9CA #F8F8F8",
    bright: "#9A949C #F0A888 #C8E0A8 #F0D8A0 #C0D0E8 #D8C0DA #C0E4E4 #FFFFFF",
  },
  {
    id: "plastic-code-wrap",
    label: "Plastic Code Wrap",
    background: "#1A1A1A",
    foreground: "#F2F2F2",
    muted: "#B0B0B0",
    cursor: "#64A7E8",
    selection: "#353535",
    selectionForeground: "#F2F2F2",
    normal: "#101010 #FF7A7A #8CEB8C #FFE07A #84C1FF #E19AF0 #86E6E8 #EDEDED",
    bright: "#A0A0A0 #FF9A9A #A8F0A8 #FFE89A #A8D4FF #F0B8FF #A8F4F6 #FFFFFF",
  },
];

/**
 * Takes any string, not just the known ids: "bespin" gives its own palette, while an id that no
 * entry has gives "ansi-native", the first.
 */
export function terminalPalette(theme: string): TerminalPalette {
  return PALETTES.find(({ id }) => id === theme) ?? PALETTES[0];
}

/** Its eight colours by their names. */
export function ansiColours({ normal }: TerminalPalette) {
  // byName only promises string keys. The cast holds because the names are passed through
  // unchanged, so all eight are present.
  return byName(normal, (name) => name) as Record<(typeof ANSI_NAMES)[number], string>;
}

export function emulatorTheme(theme: string): ITheme {
  const palette = terminalPalette(theme);
  const { background, foreground, cursor, selection, selectionForeground } = palette;
  // cursorAccent colours the letter under a block cursor, so the background keeps it legible
  // there. The inactive selection has the same colour as the active one, so it looks the same when
  // the terminal loses the focus.
  return {
    background,
    foreground,
    cursor,
    cursorAccent: background,
    selectionBackground: selection,
    selectionInactiveBackground: selection,
    selectionForeground,
    ...ansiColours(palette),
    ...byName(palette.bright, (name) => `bright${name.charAt(0).toUpperCase()}${name.slice(1)}`),
  };
}

/**
 * For Monokai's normal string, index 0 gives black "#1E1F1C" and index 1 gives red "#FF6B9D"; with
 * the key function for bright colours the names become brightBlack and brightRed. Missing colours
 * end up as empty strings, and surplus ones are dropped.
 */
function byName(colours: string, key: (name: string) => string): Record<string, string> {
  const values = colours.split(" ");
  return Object.fromEntries(ANSI_NAMES.map((name, index) => [key(name), values[index] ?? ""]));
}

/** What the user may choose for each of these preferences. */
export const TERMINAL_CHOICES = {
  mouse: ["highlight-copy", "right-click-copy", "right-click-menu"],
  theme: ["ansi-native", "monokai", "bespin", "choco", "zenburn", "twilight", "plastic-code-wrap"],
  font: ["Menlo, Consolas, monospace", "Cascadia Mono", "Cascadia Code", "Consolas", "Courier New"],
  cursor: ["block", "bar", "underline"],
  shellIntegrationSsh: ["off", "session"],
} as const;

export const TERMINAL_RANGES = {
  /** In pixels. */
  fontSize: { min: 8, max: 32 },
  /** In percent of the font's size. */
  lineHeight: { min: 100, max: 200 },
} as const;

type Choices = {
  -readonly [K in keyof typeof TERMINAL_CHOICES]: (typeof TERMINAL_CHOICES)[K][number];
};
type Numbers = { -readonly [K in keyof typeof TERMINAL_RANGES]: number };

/** One set for every terminal. */
export interface TerminalPreferences extends Choices, Numbers {
  cursorBlink: boolean;
  showScrollbar: boolean;
  /** A coloured prompt, unless the shell's own family is switched off below. */
  shellIntegration: boolean;
  shellIntegrationPowerShell: boolean;
  shellIntegrationUnix: boolean;
}

/** In the order in which they are stored. */
export function defaultTerminalPreferences(platform?: string): TerminalPreferences {
  return {
    mouse: "highlight-copy",
    theme: "ansi-native",
    font: platform === "win32" ? "Cascadia Mono" : "Menlo, Consolas, monospace",
    fontSize: 11,
    lineHeight: 120,
    cursor: "block",
    cursorBlink: true,
    showScrollbar: true,
    shellIntegration: true,
    shellIntegrationPowerShell: true,
    shellIntegrationUnix: true,
    shellIntegrationSsh: "off",
  };
}

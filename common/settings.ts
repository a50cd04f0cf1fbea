/*
 * Fixes the values that preferences may take and the shapes in which they are stored and changed.
 * The choice lists are constant arrays and each union type is read off its array, so a value added
 * to a list enters its type too. StoredSettings is built on these types, and SettingsPatch is
 * derived from it by leaving out some fields and loosening others. The types are gone at run time,
 * so they check nothing in a value that was read from disk.
 */
import type { ShellLayout } from "./shell-layout";

export const themes = ["system", "dark", "light"] as const;
export type ThemeChoice = (typeof themes)[number];

export const PROVIDER_IDS = [
  "openai-chatgpt",
  "openai-api",
  "claude",
  "claude-api",
  "cursor",
] as const;
export type ProviderId = (typeof PROVIDER_IDS)[number];

/**
 * Record over ProviderId makes an id without a name here a compile error.
 */
export const PROVIDER_NAMES: Record<ProviderId, string> = {
  "openai-chatgpt": "OpenAI ChatGPT",
  "openai-api": "OpenAI API",
  claude: "Claude Account",
  "claude-api": "Claude API",
  cursor: "Cursor Account",
};

export const POLICY_DECISIONS = ["allow", "ask", "block"] as const;
export type PolicyDecision = (typeof POLICY_DECISIONS)[number];
export const DECISION_LABELS = { allow: "Allow", ask: "Ask", block: "Block" } as const;

/** 0: never. */
export const IDLE_LOCK_MINUTE_OPTIONS = [0, 5, 15, 30, 60] as const;
export type IdleLockMinutes = (typeof IDLE_LOCK_MINUTE_OPTIONS)[number];
/**
 * `satisfies` checks that 15 is among the options and still keeps the literal type; 20 would not
 * compile.
 */
export const DEFAULT_IDLE_LOCK_MINUTES = 15 satisfies IdleLockMinutes;

export interface WindowBounds {
  width: number;
  height: number;
  x: number;
  y: number;
}

/** The application-wide preferences, kept in `settings.json`. */
export interface StoredSettings {
  theme: ThemeChoice;
  window: WindowBounds | null;
  shell: ShellLayout;
  defaultProvider: ProviderId | null;
  /** Null: the program is looked for. */
  codexPath: string | null;
  cursorPath: string | null;
  claudePath: string | null;
  /** Provider to model to "offered in the pickers". */
  modelEnabled: Record<string, Record<string, boolean>>;
  providerModel: Record<string, string>;
  providerEffort: Record<string, string>;
  wordWrap: boolean;
  showWhitespace: boolean;
  showMinimap: boolean;
  memoryAgentContext: boolean;
  subagentPolicy: PolicyDecision;
  keyringIdleLockMinutes: IdleLockMinutes;
}

/** What the page may change. In the two provider maps null clears a choice. */
export type SettingsPatch = Partial<
  Omit<StoredSettings, "memoryAgentContext" | "shell" | "providerModel" | "providerEffort">
> & {
  /**
   * Partial, so that one width or flag can come alone; it has to be merged into the stored layout,
   * which is always whole.
   */
  shell?: Partial<ShellLayout>;
  providerModel?: Record<string, string | null>;
  providerEffort?: Record<string, string | null>;
};

/** Null stands for the theme's own value. Sizes are pixels. */
export interface Appearance {
  baseTheme: ThemeChoice;
  accentPrimary: string | null;
  accentSecondary: string | null;
  uiFont: string | null;
  monoFont: string | null;
  editorFont: string | null;
  baseFontSize: number | null;
  editorFontSize: number | null;
  proseLineHeight: number | null;
  paragraphSpacing: number | null;
}

import { isOneOf, isPlainObject } from "./checks";

/** They stand in the side bar in the place of the files. */
const SIDEBAR_TOOLS = ["search", "git"] as const;
const RAIL_TOOLS = ["files", ...SIDEBAR_TOOLS, "agent", "settings"] as const;
const SIDEBAR_TABS = ["files", "knowledge"] as const;
export const BOTTOM_TABS = ["terminal", "problems", "tasks"] as const;

/** The window's layout as it is stored. Sizes are pixels. */
export interface ShellLayout {
  rail: (typeof RAIL_TOOLS)[number];
  sidebarTab: (typeof SIDEBAR_TABS)[number];
  bottomTab: (typeof BOTTOM_TABS)[number];
  sidebarWidth: number;
  agentWidth: number;
  chatsWidth: number;
  bottomHeight: number;
  sidebarVisible: boolean;
  agentVisible: boolean;
  chatsVisible: boolean;
  bottomVisible: boolean;
  focusEditor: boolean;
}

export const defaultShell: ShellLayout = {
  rail: "files",
  sidebarTab: "files",
  bottomTab: "terminal",
  sidebarWidth: 300,
  agentWidth: 440,
  chatsWidth: 300,
  bottomHeight: 180,
  sidebarVisible: true,
  agentVisible: true,
  chatsVisible: true,
  bottomVisible: false,
  focusEditor: false,
};

export function showsFiles({ sidebarVisible, focusEditor, rail }: ShellLayout): boolean {
  return sidebarVisible && !focusEditor && !isOneOf(rail, SIDEBAR_TOOLS);
}

/** Smallest and largest size that is stored; the window may leave less room. */
export const SHELL_LIMITS = {
  sidebarWidth: [180, 480],
  agentWidth: [280, 2000],
  chatsWidth: [240, 480],
  bottomHeight: [120, 1200],
} as const;

/** A whole layout from any value: what is missing or of the wrong kind gets its default. */
export function clampShell(value: unknown): ShellLayout {
  const given = isPlainObject(value) ? value : {};
  const choice = <T>(key: keyof ShellLayout, allowed: readonly T[]) =>
    isOneOf(given[key], allowed) ? given[key] : (defaultShell[key] as T);
  const size = (key: keyof typeof SHELL_LIMITS) => {
    const [smallest, largest] = SHELL_LIMITS[key];
    const wanted = given[key];
    if (typeof wanted !== "number" || !Number.isFinite(wanted)) return defaultShell[key];
    return Math.min(largest, Math.max(smallest, Math.round(wanted)));
  };
  const flags = [true, false];
  return {
    rail: choice("rail", RAIL_TOOLS),
    sidebarTab: choice("sidebarTab", SIDEBAR_TABS),
    bottomTab: choice("bottomTab", BOTTOM_TABS),
    sidebarWidth: size("sidebarWidth"),
    agentWidth: size("agentWidth"),
    chatsWidth: size("chatsWidth"),
    bottomHeight: size("bottomHeight"),
    sidebarVisible: choice("sidebarVisible", flags),
    agentVisible: choice("agentVisible", flags),
    chatsVisible: choice("chatsVisible", flags),
    bottomVisible: choice("bottomVisible", flags),
    focusEditor: choice("focusEditor", flags),
  };
}

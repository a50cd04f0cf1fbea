export const RAIL_TOOLS = ["files", "search", "git", "agent", "settings"] as const;
export const SIDEBAR_TABS = ["files", "knowledge"] as const;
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

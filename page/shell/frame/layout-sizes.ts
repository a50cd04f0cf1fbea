import { clampShell, SHELL_LIMITS, type ShellLayout } from "../../../common/shell-layout";

export type CenterSurface = "editor" | "memory" | "estate" | "settings";

type Limits = readonly [smallest: number, largest: number];

/** What a resizer takes, in pixels. */
const RESIZER = 4;
/** What panels leave to the centre, in pixels. */
const EDITOR_MIN_WIDTH = 320;
const EDITOR_MIN_HEIGHT = 160;

export const shellSidebarLayoutWidth = (layout: ShellLayout) =>
  layout.sidebarVisible && !layout.focusEditor ? layout.sidebarWidth : 0;

export const shellAgentLayoutWidth = (layout: ShellLayout) =>
  layout.agentVisible ? layout.agentWidth : 0;

export const shellChatsLayoutWidth = (layout: ShellLayout) =>
  layout.chatsVisible && !layout.focusEditor ? layout.chatsWidth : 0;

/** What is left of the window beside the editor, the resizers and these panels. */
function roomBeside(layout: ShellLayout, innerWidth: number, ...panelWidths: number[]) {
  const shown = [shellSidebarLayoutWidth, shellAgentLayoutWidth, shellChatsLayoutWidth];
  const resizers = shown.filter((width) => width(layout) > 0).length * RESIZER;
  return panelWidths.reduce(
    (room, width) => room - width,
    innerWidth - resizers - EDITOR_MIN_WIDTH,
  );
}

/** Never below the smallest size; never above the largest or the room, unless that is too small. */
export function clampWidth(value: number, [smallest, largest]: Limits, room: number): number {
  const ceiling = Math.max(smallest, Math.min(largest, room));
  return Math.min(ceiling, Math.max(smallest, Math.round(value)));
}

function maxSidebarPanelWidth(layout: ShellLayout, innerWidth: number): number {
  const others = [shellAgentLayoutWidth(layout), shellChatsLayoutWidth(layout)];
  return roomBeside(layout, innerWidth, ...others);
}

export function maxAgentPanelWidth(layout: ShellLayout, innerWidth: number): number {
  const others = [shellSidebarLayoutWidth(layout), shellChatsLayoutWidth(layout)];
  return roomBeside(layout, innerWidth, ...others);
}

export function maxChatsPanelWidth(layout: ShellLayout, innerWidth: number): number {
  const others = [shellSidebarLayoutWidth(layout), shellAgentLayoutWidth(layout)];
  return roomBeside(layout, innerWidth, ...others);
}

export function maxBottomPanelHeight(centerHeight: number): number {
  return centerHeight - EDITOR_MIN_HEIGHT - RESIZER;
}

/**
 * Narrows the shown panels so that the editor keeps its room: the agent first, then the sidebar,
 * then the chats, and once more the agent. Nothing grows back when the window does.
 */
export function fitShellToViewport(layout: ShellLayout, innerWidth: number): ShellLayout {
  const fitted = { ...layout };
  const fitAgent = () => {
    const room = maxAgentPanelWidth(fitted, innerWidth);
    if (fitted.agentVisible) {
      fitted.agentWidth = clampWidth(fitted.agentWidth, SHELL_LIMITS.agentWidth, room);
    }
  };
  fitAgent();
  if (shellSidebarLayoutWidth(fitted) > 0) {
    const room = maxSidebarPanelWidth(fitted, innerWidth);
    fitted.sidebarWidth = clampWidth(fitted.sidebarWidth, SHELL_LIMITS.sidebarWidth, room);
  }
  if (shellChatsLayoutWidth(fitted) > 0) {
    const room = maxChatsPanelWidth(fitted, innerWidth);
    fitted.chatsWidth = clampWidth(fitted.chatsWidth, SHELL_LIMITS.chatsWidth, room);
    fitAgent();
  }
  return clampShell(fitted);
}

/** Shares one width between the agent and the chats, as their divider is dragged. */
export function resizeAgentChatsPair(total: number, desiredAgentWidth: number) {
  const [smallestAgent, largestAgent] = SHELL_LIMITS.agentWidth;
  const [smallestChats, largestChats] = SHELL_LIMITS.chatsWidth;
  const smallest = Math.max(smallestAgent, total - largestChats);
  const largest = Math.min(largestAgent, total - smallestChats);
  const agentWidth = Math.min(largest, Math.max(smallest, Math.round(desiredAgentWidth)));
  return { agentWidth, chatsWidth: total - agentWidth };
}

interface OpenSurfaces {
  estateOpen: boolean;
  memoryOpen: boolean;
  rail: ShellLayout["rail"];
}

export function resolveCenterSurface({
  estateOpen,
  memoryOpen,
  rail,
}: OpenSurfaces): CenterSurface {
  if (estateOpen) return "estate";
  if (memoryOpen) return "memory";
  return rail === "settings" ? "settings" : "editor";
}

/*
 * Puts a shell layout on the page: sizes become custom properties on the root element, while
 * visibility and chosen tabs become `hidden` and ARIA attributes. The view looks up its panels and
 * tabs once, when it is created, so the markup must stand by then and those elements must not be
 * replaced later. Each call then draws the whole layout from its argument and remembers nothing of
 * the call before.
 */
import type { ShellLayout } from "../../common/shell-layout";
import {
  shellAgentLayoutWidth,
  shellChatsLayoutWidth,
  shellSidebarLayoutWidth,
} from "./layout-sizes";
import { findElement, requireElement } from "./page-regions";

const SIZE_TOKENS = {
  sidebarWidth: "--sidebar-width",
  agentWidth: "--agent-width",
  chatsWidth: "--chats-width",
  bottomHeight: "--bottom-height",
} as const;

export type PanelSizes = Partial<Pick<ShellLayout, keyof typeof SIZE_TOKENS>>;

/** All that a drag changes; everything else waits for its end. */
export function showPanelSizes(sizes: PanelSizes): void {
  // Only the sizes that are given are written: `{ agentWidth: 320 }` sets `--agent-width` to
  // `320px` and leaves the other three as they were.
  for (const [size, pixels] of Object.entries(sizes)) {
    const token = SIZE_TOKENS[size as keyof PanelSizes];
    document.documentElement.style.setProperty(token, `${pixels}px`);
  }
}

/** Draws the panels around the centre: which are shown, how large, and with which of their tabs. */
export function createLayoutView() {
  // A missing id throws here, on creation, and not in the middle of a drawing.
  const columns = {
    sidebar: ["files-column", "sidebar", "sidebar-resizer"].map(region),
    agent: ["agent-column", "agent-resizer"].map(region),
    chats: ["chats-resizer", "chats-column"].map(region),
    bottom: ["bottom-panel", "bottom-resizer"].map(region),
  };
  const terminalActions = region("terminal-session-actions");
  const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
  const sections = all("#sidebar .files-section");
  const panes = all("#sidebar [data-pane]");
  const bottomTabs = all("[data-bottom]");
  const bottomPanes = all("[data-bottom-pane]");

  function region(id: string) {
    return requireElement(`#${id}`);
  }

  return function showLayout(layout: ShellLayout) {
    const sizes = {
      sidebarWidth: shellSidebarLayoutWidth(layout),
      agentWidth: shellAgentLayoutWidth(layout),
      chatsWidth: shellChatsLayoutWidth(layout),
      bottomHeight: layout.bottomHeight,
    };
    showPanelSizes(sizes);
    // The sidebar and the chats go by their computed width, not by a flag: at width 0 the column
    // disappears together with its resizer. The title button for the chats still follows
    // `chatsVisible`.
    show(columns.sidebar, sizes.sidebarWidth > 0);
    show(columns.agent, layout.agentVisible);
    show(columns.chats, sizes.chatsWidth > 0);
    show(columns.bottom, layout.bottomVisible);
    press("#title-chats", layout.chatsVisible);
    press("#title-terminal", layout.bottomVisible);

    // The file sections belong to every rail choice but these two, also to one without a pane of
    // its own.
    show(sections, layout.rail !== "search" && layout.rail !== "git");
    for (const pane of panes) pane.hidden = pane.dataset.pane !== layout.rail;
    for (const pane of bottomPanes) pane.hidden = pane.dataset.bottomPane !== layout.bottomTab;
    for (const tab of bottomTabs) {
      tab.ariaSelected = String(tab.dataset.bottom === layout.bottomTab);
    }
    terminalActions.hidden = layout.bottomTab !== "terminal";
  };
}

function show(elements: readonly HTMLElement[], isShown: boolean) {
  for (const element of elements) element.hidden = !isShown;
}

/**
 * A button that the page lacks is skipped without an error.
 */
export function press(button: string, isPressed: boolean): void {
  findElement(button)?.setAttribute("aria-pressed", String(isPressed));
}

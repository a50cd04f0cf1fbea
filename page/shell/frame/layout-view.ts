/*
 * Turns a layout into what the page shows: panel sizes, hidden columns, pressed buttons and
 * selected tabs. During a drag, sizes go straight onto the panels as inline styles; drawing the
 * whole layout later removes those and writes the sizes to root tokens instead. Both ways share
 * one table that ties a layout field to its element, token and resizer. Nothing is remembered
 * between drawings except the elements, which are looked up once.
 */
import type { ShellLayout } from "../../../common/shell-layout";
import { findElement, requireElement } from "../page-regions";
import {
  shellAgentLayoutWidth,
  shellChatsLayoutWidth,
  shellSidebarLayoutWidth,
} from "./layout-sizes";

/**
 * The names are parts of ids and tokens: agentWidth leads to "#agent-column", "#agent-resizer" and
 * "--agent-width". Renaming one here means renaming it in the markup and styles too.
 */
const SIZES = {
  sidebarWidth: { name: "sidebar", panel: "files-column", side: "width" },
  agentWidth: { name: "agent", panel: "agent-column", side: "width" },
  chatsWidth: { name: "chats", panel: "chats-column", side: "width" },
  bottomHeight: { name: "bottom", panel: "bottom-panel", side: "height" },
} as const;

export type PanelSizes = Partial<Pick<ShellLayout, keyof typeof SIZES>>;

/**
 * For every step of a drag: a new value of a root token makes the browser look at the styles of the
 * whole page, which takes longer than a frame. So only the panel changes until the drag ends.
 */
export function previewPanelSizes(sizes: PanelSizes): void {
  for (const [size, pixels] of Object.entries(sizes)) {
    const { panel, side } = SIZES[size as keyof PanelSizes];
    requireElement(`#${panel}`).style[side] = `${pixels}px`;
  }
}

function showPanelSizes(sizes: Required<PanelSizes>) {
  const { style } = document.documentElement;
  for (const [size, pixels] of Object.entries(sizes)) {
    const { name, panel, side } = SIZES[size as keyof PanelSizes];
    const token = `--${name}-${side}`;
    // An inline size left by a drag would win over ordinary style sheet rules, so it has to go
    // before the token can take effect.
    requireElement(`#${panel}`).style[side] = "";
    requireElement(`#${name}-resizer`).ariaValueNow = String(pixels);
    // An unchanged token is left alone, which spares the page a needless look at its styles.
    if (style.getPropertyValue(token) !== `${pixels}px`) style.setProperty(token, `${pixels}px`);
  }
}

/** Draws the panels around the centre: which are shown, how large, and with which of their tabs. */
export function createLayoutView() {
  const columns = {
    sidebar: ["files-column", "sidebar", "sidebar-resizer"].map(region),
    agent: ["agent-column", "agent-resizer"].map(region),
    chats: ["chats-resizer", "chats-column"].map(region),
    bottom: ["bottom-panel", "bottom-resizer"].map(region),
  };
  const terminalActions = region("terminal-session-actions");
  // These lists are taken once, so elements added to the page afterwards are not switched by
  // showLayout.
  const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
  const sections = all("#sidebar .files-section");
  const panes = all("#sidebar [data-pane]");
  const bottomTabs = all("[data-bottom]");
  const bottomPanes = all("[data-bottom-pane]");

  function region(id: string) {
    return requireElement(`#${id}`);
  }

  return function showLayout(layout: ShellLayout) {
    // A width of 0 means hidden, be it by the panel's own flag or, for the sidebar and the chats,
    // by focusEditor. The bottom panel keeps its height while hidden.
    const sizes = {
      sidebarWidth: shellSidebarLayoutWidth(layout),
      agentWidth: shellAgentLayoutWidth(layout),
      chatsWidth: shellChatsLayoutWidth(layout),
      bottomHeight: layout.bottomHeight,
    };
    showPanelSizes(sizes);
    show(columns.sidebar, sizes.sidebarWidth > 0);
    show(columns.agent, layout.agentVisible);
    show(columns.chats, sizes.chatsWidth > 0);
    show(columns.bottom, layout.bottomVisible);
    // The button follows the chats' own flag, so it stays pressed while focusEditor hides them.
    press("#title-chats", layout.chatsVisible);
    press("#title-terminal", layout.bottomVisible);

    // A rail without a pane of its own finds nothing here; then all panes are hidden and the file
    // sections take their place.
    const pane = panes.find(({ dataset }) => dataset.pane === layout.rail);
    for (const each of panes) each.hidden = each !== pane;
    show(sections, !pane);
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
 * A button that is not on the page is skipped silently.
 */
export function press(button: string, isPressed: boolean): void {
  findElement(button)?.setAttribute("aria-pressed", String(isPressed));
}

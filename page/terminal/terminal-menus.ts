/*
 * Gives menus made of details elements the behaviour of real ones: one open at a time, a height
 * that fits the room, arrow keys, and closing by Escape or a click elsewhere. It also has a
 * submenu that folds and a maker of menu items.
 */
import { el } from "../shell/element";
import { findElement } from "../shell/page-regions";

/**
 * All in pixels: the gap left at the edge, the least height a menu gets however little room there
 * is, and the most for one that opens upwards.
 */
const EDGE = 8;
const LOWEST = 72;
const HIGHEST = 420;

/**
 * The two menus in the panel's head. They open upwards over the editor, and downwards over the
 * terminal while the editor shows a preview, which would cover them.
 */
export function bindTerminalMenus(
  menus: readonly HTMLDetailsElement[],
  panel: HTMLElement,
  onOpen: (menu: HTMLDetailsElement) => void,
) {
  const openMenus = () => menus.filter((menu) => menu.open);

  // Used for Escape, where the focus goes back to the menu's head. A click elsewhere closes a menu
  // without moving the focus.
  function close(menu: HTMLDetailsElement) {
    menu.open = false;
    menu.querySelector("summary")?.focus();
  }

  for (const menu of menus) {
    const flyout = menu.querySelector<HTMLElement>(".menu-popup");
    if (!flyout) continue;
    // Looked up at each use, because items can be hidden or disabled between two key presses.
    const items = () =>
      [...flyout.querySelectorAll<HTMLElement>("button:enabled")].filter((item) =>
        item.checkVisibility(),
      );

    menu.addEventListener("toggle", () => {
      // The event also comes when a menu closes, for instance by the loop below.
      if (!menu.open) return;
      for (const other of menus) if (other !== menu) other.open = false;
      onOpen(menu);
      const opensDown = findElement("#editor-preview")?.checkVisibility() ?? false;
      const { top, bottom } = panel.getBoundingClientRect();
      const room = opensDown ? bottom - menu.getBoundingClientRect().bottom : top;
      menu.dataset.opens = opensDown ? "down" : "up";
      // Upwards, a panel whose top is at 300 allows 292, and one at 600 stops at 420. With the top
      // at 60 only 52 is left, which the next line raises to 72.
      const most = opensDown ? room - EDGE : Math.min(HIGHEST, room - EDGE);
      flyout.style.maxHeight = `${Math.max(LOWEST, most)}px`;
      items()[0]?.focus();
    });

    menu.addEventListener("keydown", (event) => {
      if (!menu.open) return;
      const all = items();
      const at = all.indexOf(document.activeElement as HTMLElement);
      // With no item focused the index is -1, so down goes to the first item and up to the last.
      const next = {
        ArrowDown: at + 1,
        ArrowUp: at < 0 ? -1 : at - 1,
        Home: 0,
        End: -1,
      }[event.key];
      if (next === undefined || all.length === 0) return;
      event.preventDefault();
      // With five items, down from the last gives 5 % 5 = 0, the first. Up from the first gives
      // -1, which at() reads as the last.
      all.at(next % all.length)?.focus();
    });
  }

  document.addEventListener("click", ({ target }) => {
    for (const menu of openMenus()) if (!menu.contains(target as Node)) menu.open = false;
  });
  // Capturing on the document gets Escape before the focused element does, so it closes the menu
  // and goes no further. With no menu open the key passes through.
  document.addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Escape" || openMenus().length === 0) return;
      event.preventDefault();
      event.stopPropagation();
      openMenus().forEach(close);
    },
    { capture: true },
  );
}

/** Opens and closes the choices below a menu's item. */
export function bindSubmenu(trigger: HTMLElement, choices: HTMLElement) {
  function show(isShown: boolean) {
    trigger.ariaExpanded = String(isShown);
    choices.hidden = !isShown;
  }
  trigger.addEventListener("click", () => {
    show(trigger.ariaExpanded !== "true");
    if (!choices.hidden) choices.querySelector("button")?.focus();
  });
  return { fold: () => show(false) };
}

export const menuItem = (label: string, onclick?: () => unknown) =>
  el("button", { type: "button", role: "menuitem", disabled: !onclick, onclick }, label);

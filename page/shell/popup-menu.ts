import { el } from "./element";
import type { Attempt } from "./error-line";

interface PopupMenuItem {
  label: string;
  run(): unknown;
  /** Shown grey when false. */
  enabled?: boolean;
}

export type PopupMenuEntry = PopupMenuItem | "separator";

interface PopupMenuOptions {
  /** What the menu is about, for those who can't see it. */
  label: string;
  entries: readonly PopupMenuEntry[];
  /** In the window, in pixels. */
  x: number;
  y: number;
  /** In pixels, where the labels need more than usual. */
  width?: number;
  /** Runs what was chosen. */
  attempt: Attempt;
  /** Gives the keyboard back to where the menu was opened from, after a choice or Escape. */
  returnFocus?: () => void;
  /** A button that opens the menu with one click and closes it with the next. */
  opener?: HTMLElement;
}

const EDGE = 4;

let closeOpenMenu: (() => void) | undefined;
let openedBy: HTMLElement | undefined;

export function closePopupMenu(): void {
  closeOpenMenu?.();
}

/** A menu that the page draws itself. One is open at most. */
export function openPopupMenu(options: PopupMenuOptions): void {
  const { label, entries, x, y, attempt, returnFocus, opener } = options;
  const isSecondClick = opener !== undefined && opener === openedBy;
  closeOpenMenu?.();
  if (isSecondClick) return;
  const menu = el("div", { className: "popup-menu", role: "menu", ariaLabel: label });
  menu.addEventListener("contextmenu", (event) => event.preventDefault());
  if (options.width) menu.style.width = `${options.width}px`;
  menu.append(...entries.map((entry) => (entry === "separator" ? separator() : item(entry))));

  function separator() {
    return el("div", { className: "popup-menu-separator", role: "separator" });
  }

  function item({ label: text, run, enabled = true }: PopupMenuItem) {
    const choose = () => {
      close();
      returnFocus?.();
      attempt(run);
    };
    const properties = { type: "button", role: "menuitem", tabIndex: -1 } as const;
    return el("button", { ...properties, disabled: !enabled, onclick: choose }, text);
  }

  const listening = new AbortController();
  function close() {
    listening.abort();
    menu.remove();
    closeOpenMenu = undefined;
    openedBy = undefined;
  }

  function moveFocus(event: KeyboardEvent) {
    const items = [...menu.querySelectorAll<HTMLElement>("button:enabled")];
    const at = items.indexOf(document.activeElement as HTMLElement);
    const next = {
      ArrowDown: at + 1,
      ArrowUp: at < 0 ? -1 : at - 1,
      Home: 0,
      End: -1,
      Tab: at,
    }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    items.at(next % items.length)?.focus();
  }

  const { signal } = listening;
  const first = { signal, capture: true };
  document.addEventListener(
    "keydown",
    (event) => {
      if (event.key === "Escape") {
        // A dialog below would take it as its own.
        event.preventDefault();
        event.stopPropagation();
        close();
        returnFocus?.();
      } else if (menu.contains(event.target as Node)) {
        moveFocus(event);
      }
    },
    first,
  );
  document.addEventListener(
    "pointerdown",
    (event) => {
      const isOutside = [menu, opener].every((each) => !each?.contains(event.target as Node));
      if (isOutside) close();
    },
    first,
  );
  window.addEventListener("blur", close, { signal });
  window.addEventListener("resize", close, { signal });

  // Whatever stands outside an open dialog can't be reached.
  const host = document.activeElement?.closest("dialog[open]") ?? document.body;
  host.append(menu);
  const { width, height } = menu.getBoundingClientRect();
  menu.style.left = `${Math.max(EDGE, Math.min(x, window.innerWidth - width - EDGE))}px`;
  menu.style.top = `${Math.max(EDGE, Math.min(y, window.innerHeight - height - EDGE))}px`;
  menu.querySelector<HTMLElement>("button:enabled")?.focus();
  closeOpenMenu = close;
  openedBy = opener;
}

import type { MenuRequest } from "../window-operations";
import { openOverlay } from "./overlay";

const EDGE = 4;

/** Settles with the chosen id, or null when the menu closes without a choice. */
export function showMenu(
  { x, y, entries }: MenuRequest,
  onOpen: (close: () => void) => void,
): Promise<string | null> {
  return new Promise((resolve) => {
    let chosen: string | null = null;
    const { dialog, close } = openOverlay(`<dialog class="menu" role="menu"></dialog>`, () =>
      resolve(chosen),
    );
    onOpen(close);

    for (const entry of entries) {
      if (entry.type === "separator") {
        dialog.append(document.createElement("hr"));
        continue;
      }
      const item = document.createElement("button");
      item.role = "menuitem";
      item.textContent = entry.label;
      item.ariaDisabled = String(!entry.enabled);
      item.addEventListener("click", () => {
        if (!entry.enabled) return;
        chosen = entry.id;
        close();
      });
      item.addEventListener("pointerenter", () => item.focus());
      dialog.append(item);
    }

    dialog.addEventListener("keydown", (event) => {
      const items = [...dialog.querySelectorAll("button")];
      const at = items.findIndex((item) => item.matches(":focus"));
      const next = { ArrowDown: at + 1, ArrowUp: at < 0 ? -1 : at - 1, Home: 0, End: -1 }[
        event.key
      ];
      if (next === undefined) return;
      event.preventDefault();
      items.at(next % items.length)?.focus();
    });
    // Outside the menu only its backdrop can be hit, and that is the dialog itself.
    dialog.addEventListener("pointerdown", (event) => {
      const { left, right, top, bottom } = dialog.getBoundingClientRect();
      const { clientX, clientY } = event;
      if (clientX < left || clientX > right || clientY < top || clientY > bottom) close();
    });
    dialog.addEventListener("contextmenu", (event) => event.preventDefault());
    window.addEventListener("blur", close, { once: true });

    const { width, height } = dialog.getBoundingClientRect();
    dialog.style.left = `${Math.max(EDGE, Math.min(x, innerWidth - width - EDGE))}px`;
    dialog.style.top = `${Math.max(EDGE, Math.min(y, innerHeight - height - EDGE))}px`;
    // The arrow keys start from the menu itself: nothing is marked before the user moves.
    dialog.tabIndex = -1;
    dialog.focus();
  });
}

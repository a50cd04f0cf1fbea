/**
 * A control that is taken away or disabled takes the keyboard with it. `keepFocus` gives the focus
 * back to the control once it can have it again, or else to the message box; to be called after
 * every drawing. Who has clicked elsewhere since then keeps that; a dialog only borrows the focus.
 */
export function createFocusKeeper(regions: readonly HTMLElement[], prompt: HTMLElement) {
  let last: HTMLElement | undefined;
  const isOurs = (control: Element) => regions.some((region) => region.contains(control));

  function follow(event: Event) {
    const control = event.target as HTMLElement;
    // A click on what has the focus moves none.
    if (event.type === "pointerdown" && control.closest(":focus")) return;
    // The window's own dialogs and menus lie beside the body.
    const isBorrowed = control.closest("dialog") || !document.body.contains(control);
    if (!isOurs(control) && isBorrowed) return;
    last = event.type === "focusin" && isOurs(control) ? control : undefined;
  }
  document.addEventListener("pointerdown", follow, true);
  document.addEventListener("focusin", follow);

  return function keepFocus(): void {
    const { activeElement, body } = document;
    // What has just been hidden has the focus until the next frame.
    const isFree = activeElement === body || !activeElement?.checkVisibility();
    if (!last || (!isFree && activeElement !== last)) return;
    const isThere = last.checkVisibility() && !last.matches(":disabled");
    if (!isThere) prompt.focus();
    else if (isFree) last.focus();
  };
}

/** For buttons that are gone after a click (`mousedown`): whoever types elsewhere goes on there. */
export function leaveFocus(event: MouseEvent): void {
  event.preventDefault();
}

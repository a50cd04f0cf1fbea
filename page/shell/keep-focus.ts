/**
 * A control that is taken away or disabled takes the keyboard with it. `keepFocus` gives the focus
 * back to the control once it can have it again, or else to the message box; to be called after
 * every drawing. Who has clicked elsewhere since then keeps that.
 */
export function createFocusKeeper(regions: readonly HTMLElement[], prompt: HTMLElement) {
  let last: HTMLElement | undefined;
  document.addEventListener(
    "pointerdown",
    () => {
      last = undefined;
    },
    true,
  );
  document.addEventListener("focusin", ({ target }) => {
    const control = target as HTMLElement;
    last = regions.some((region) => region.contains(control)) ? control : undefined;
  });

  return function keepFocus(): void {
    const { activeElement, body } = document;
    if (!last || last === prompt || (activeElement !== body && activeElement !== last)) return;
    const isThere = last.checkVisibility() && !last.matches(":disabled");
    if (!isThere) prompt.focus();
    else if (activeElement === body) last.focus();
  };
}

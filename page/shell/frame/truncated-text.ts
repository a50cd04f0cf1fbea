/** Text that is cut off shows its whole length as a tooltip, wherever it stands in the window. */
export function showTruncatedText(): void {
  document.addEventListener("pointerover", ({ target }) => {
    if (!(target instanceof HTMLElement) || target.title !== "") return;
    const isCut = target.scrollWidth > target.clientWidth;
    if (!isCut || getComputedStyle(target).textOverflow !== "ellipsis") return;
    target.title = target.textContent ?? "";
    // The text may be another one when the pointer comes again.
    target.addEventListener("pointerleave", () => target.removeAttribute("title"), { once: true });
  });
}

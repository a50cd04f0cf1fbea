/** So near the end the user means the end. In pixels. */
const NEAR = 8;

/**
 * Keeps the end of a growing content in view, but only while the user is there. `form` finds what the
 * user is to fill in at the end: one that is higher than the view is shown from its top.
 */
export function createStickToEnd(
  scroller: HTMLElement,
  content: HTMLElement,
  form: () => Element | null | undefined,
) {
  let isAtEnd = true;
  let lastTop = 0;

  function follow() {
    if (!isAtEnd) return;
    scroller.scrollTop = scroller.scrollHeight;
    const above = scroller.getBoundingClientRect().top + NEAR;
    const hidden = above - (form()?.getBoundingClientRect().top ?? above);
    if (hidden > 0) {
      scroller.scrollTop -= hidden;
      isAtEnd = false;
    }
    lastTop = scroller.scrollTop;
  }

  scroller.addEventListener(
    "scroll",
    () => {
      const { scrollTop, scrollHeight, clientHeight } = scroller;
      const distance = scrollHeight - clientHeight - scrollTop;
      // New content below is no reason to let go, moving up is.
      isAtEnd = distance <= NEAR || (isAtEnd && scrollTop >= lastTop);
      lastTop = scrollTop;
    },
    { passive: true },
  );
  // Diagrams and what lies out of sight get their size later; the composer grows and shrinks.
  const sizes = new ResizeObserver(follow);
  sizes.observe(scroller);
  sizes.observe(content);

  return {
    follow,
    toEnd() {
      isAtEnd = true;
      follow();
    },
  };
}

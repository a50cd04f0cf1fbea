/** For what nobody needs before they look at it. Runs once, when the element first comes into view. */
export function onFirstSight(element: Element, run: () => void): void {
  const arrival = new IntersectionObserver((entries) => {
    if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
    arrival.disconnect();
    run();
  });
  arrival.observe(element);
}

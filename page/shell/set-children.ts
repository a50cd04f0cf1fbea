/**
 * Moves nothing that stands where it should: moving an element takes the focus from it. True when
 * anything has changed.
 */
export function setChildren(host: HTMLElement, children: HTMLElement[]): boolean {
  const wanted = new Set<Element>(children);
  const gone = [...host.children].filter((child) => !wanted.has(child));
  for (const child of gone) child.remove();
  let hasChanged = gone.length > 0;
  for (const [index, child] of children.entries()) {
    const there = host.children[index];
    if (there === child) continue;
    host.insertBefore(child, there ?? null);
    hasChanged = true;
  }
  return hasChanged;
}

const CONTROLS = "button, input, select, summary";

/**
 * Shows something else in a region. The keyboard, what is marked in a field and what was unfolded
 * stay with the control of the same name below the same `data-id`. When that is gone, the keyboard
 * goes to what is nearest.
 */
export function redraw(region: HTMLElement, ...children: Node[]): void {
  const focused = region.contains(document.activeElement)
    ? (document.activeElement as HTMLElement)
    : undefined;
  const unfolded = [...region.querySelectorAll<HTMLElement>("details[open] > summary")].map(
    placeOf,
  );
  const place = focused && placeOf(focused);
  const owner = focused && ownerOf(focused);
  const [from, to] = focused instanceof HTMLInputElement ? markedIn(focused) : [];

  region.replaceChildren(...children);
  const controls = [...region.querySelectorAll<HTMLElement>(CONTROLS)];
  for (const control of controls) {
    if (control.parentElement instanceof HTMLDetailsElement) {
      control.parentElement.open = unfolded.includes(placeOf(control));
    }
  }
  if (!focused) return;
  const same = controls.find((control) => placeOf(control) === place);
  const next = same ?? controls.find((control) => ownerOf(control) === owner) ?? controls[0];
  next?.focus({ preventScroll: same !== undefined });
  if (same instanceof HTMLInputElement && from !== undefined)
    same.setSelectionRange(from, to ?? from);
}

function markedIn({ selectionStart, selectionEnd }: HTMLInputElement) {
  return [selectionStart ?? undefined, selectionEnd ?? undefined];
}

const ownerOf = (control: HTMLElement) => control.closest<HTMLElement>("[data-id]")?.dataset.id;

const placeOf = (control: HTMLElement) =>
  `${ownerOf(control)} ${control.ariaLabel ?? control.textContent}`;

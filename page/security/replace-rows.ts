/**
 * The keyboard stays on the action that was just taken, and near a row that is gone. Each row has
 * its `data-id`.
 */
export function replaceRows(list: HTMLElement, rows: HTMLElement[], add: HTMLButtonElement) {
  const buttonsOf = (row?: Element) => [...(row?.querySelectorAll("button") ?? [])];
  const focused = document.activeElement as HTMLButtonElement;
  const shown = [...list.children].find((row) => row.contains(focused)) as HTMLElement | undefined;
  const action = buttonsOf(shown).indexOf(focused);
  list.replaceChildren(...rows);
  if (action < 0) return;
  const row = rows.find(({ dataset }) => dataset.id === shown?.dataset.id);
  (buttonsOf(row)[action] ?? add).focus();
}

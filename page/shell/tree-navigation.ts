import type { TreeRow } from "./tree-rows";

/** Rows that the arrow keys stop at. */
export type IsStop = (row: TreeRow) => boolean;

/**
 * The row that a key leads to from the current one. Without a current row the first stop counts as
 * the current one.
 */
export function rowForKey(
  rows: readonly TreeRow[],
  current: number,
  key: string,
  isStop: IsStop,
  pageSize: number,
): number | undefined {
  const stop = (from: number, step: 1 | -1) => nextStop(rows, from, step, isStop);
  const at = current >= 0 ? current : (stop(-1, 1) ?? -1);
  switch (key) {
    case "ArrowDown":
      return stop(at, 1) ?? at;
    case "ArrowUp":
      return stop(at, -1) ?? at;
    case "PageDown":
      return stop(Math.min(rows.length, at + pageSize) - 1, 1) ?? stop(rows.length, -1);
    case "PageUp":
      return stop(Math.max(-1, at - pageSize) + 1, -1) ?? stop(-1, 1);
    case "Home":
      return stop(-1, 1);
    case "End":
      return stop(rows.length, -1);
    default:
      return undefined;
  }
}

function nextStop(rows: readonly TreeRow[], from: number, step: 1 | -1, isStop: IsStop) {
  for (let index = from + step; index >= 0 && index < rows.length; index += step) {
    if (isStop(rows[index] as TreeRow)) return index;
  }
  return undefined;
}

export function parentRow(rows: readonly TreeRow[], index: number): number | undefined {
  const depth = rows[index]?.depth ?? 0;
  for (let above = index - 1; above >= 0; above -= 1) {
    if ((rows[above] as TreeRow).depth < depth) return above;
  }
  return undefined;
}

/** Where the selection goes when a row with all below it disappears. */
export function rowBeside(rows: readonly TreeRow[], index: number): TreeRow | undefined {
  const depth = rows[index]?.depth ?? 0;
  const next = rows.slice(index + 1).find((row) => row.depth <= depth);
  return next && next.depth === depth ? next : rows[index - 1];
}

/** The next row whose name begins with what was typed; the current one too while typing goes on. */
export function rowForText(
  rows: readonly TreeRow[],
  current: number,
  typed: string,
  isStop: IsStop,
): number | undefined {
  const text = typed.toLowerCase();
  const first = Math.max(0, typed.length > 1 ? current : current + 1);
  for (let step = 0; step < rows.length; step += 1) {
    const index = (first + step) % rows.length;
    const row = rows[index] as TreeRow;
    if (isStop(row) && row.name.toLowerCase().startsWith(text)) return index;
  }
  return undefined;
}

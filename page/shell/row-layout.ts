export const ROW_HEIGHT = 24;

/** Where the rows of a long list lie. All are equally high but a few, which are measured. */
export function createRowLayout() {
  let count = 0;
  /** By index, in order. */
  let measured = new Map<number, number>();

  const heightOf = (index: number) => measured.get(index) ?? ROW_HEIGHT;

  function topOf(index: number) {
    let top = index * ROW_HEIGHT;
    for (const [each, height] of measured) if (each < index) top += height - ROW_HEIGHT;
    return top;
  }

  return {
    heightOf,
    topOf,
    reset(rowCount: number) {
      count = rowCount;
      measured = new Map();
    },
    /** True when the row was taken for higher or lower. */
    measure(index: number, height: number): boolean {
      const changed = heightOf(index) !== height;
      measured.set(index, height);
      return changed;
    },
    /** The row at this distance from the top of the list; the nearest one outside it. */
    rowAt(y: number): number {
      let [first, last] = [0, Math.max(0, count - 1)];
      while (first < last) {
        const middle = Math.ceil((first + last) / 2);
        if (topOf(middle) <= y) first = middle;
        else last = middle - 1;
      }
      return first;
    },
  };
}

import { el } from "./element";
import { createRowLayout, ROW_HEIGHT } from "./row-layout";
import { type IsStop, parentRow, rowBeside, rowForKey, rowForText } from "./tree-navigation";
import { drawRow, type RowLook } from "./tree-row";
import type { TreeRow } from "./tree-rows";

interface TreeViewOptions {
  /** Scrolls, and is the tree for those who can't see it. */
  host: HTMLElement;
  look(row: TreeRow): RowLook;
  /** Chosen by click or Enter. */
  onActivate(row: TreeRow): void;
  /** Opens a closed row or closes an open one. */
  onToggle(row: TreeRow): void;
  /** A menu for the row is wanted at this place of the window. */
  onMenu(row: TreeRow, x: number, y: number): void;
  /** Keys of the panel's own. */
  onKey?(row: TreeRow, key: string): void;
  /** Where the arrow keys stop; everywhere when left out. */
  isStop?: IsStop;
}

export type TreeView = ReturnType<typeof createTreeView>;

/** Drawn above and below what is seen, so that scrolling shows no gaps. */
const SPARE_ROWS = 8;
const TYPING_PAUSE_MS = 700;
const MENU_OFFSET = 12;

type Place = Pick<TreeRow, "rootId" | "relativePath">;

interface DrawnRow {
  row: TreeRow;
  element: HTMLElement;
  /** Everything that the element shows: it is drawn anew when this differs. */
  looks: string;
}

/** A tree of any length: only the rows that are seen are in the page. */
export function createTreeView(options: TreeViewOptions) {
  const { host, look, onActivate, onToggle, onMenu, onKey } = options;
  const isChoosable: IsStop = ({ kind }) => kind !== "note";
  const isStop: IsStop = (row) => isChoosable(row) && (options.isStop?.(row) ?? true);
  const content = el("div", { className: "tree-rows", role: "presentation" });
  const drawn = new Map<string, DrawnRow>();
  const layout = createRowLayout();
  let rows: readonly TreeRow[] = [];
  let selected: Place | undefined;
  let selectedIndex = -1;
  let typed = "";
  let typingTimer: ReturnType<typeof setTimeout> | undefined;

  host.replaceChildren(content);
  host.addEventListener("scroll", render, { passive: true });
  new ResizeObserver(render).observe(host);

  function render() {
    const seen = [host.scrollTop, host.scrollTop + host.clientHeight].map(layout.rowAt);
    const first = Math.max(0, (seen[0] ?? 0) - SPARE_ROWS);
    const end = Math.min(rows.length, (seen[1] ?? 0) + 1 + SPARE_ROWS);
    const indexes = new Set(Array.from({ length: end - first }, (_, at) => first + at));
    const current = currentIndex();
    // It may have the keyboard: out of the page it would lose it.
    if (current >= 0) indexes.add(current);

    const hadFocus = host.contains(document.activeElement);
    const keys = new Set<string>();
    const elements = [...indexes]
      .sort((a, b) => a - b)
      .map((index) => {
        const row = rows[index] as TreeRow;
        const key = rowKey(row);
        keys.add(key);
        const element = elementFor(row, key);
        element.style.top = `${layout.topOf(index)}px`;
        element.tabIndex = index === current ? 0 : -1;
        element.ariaSelected = String(index === selectedIndex);
        return element;
      });
    for (const [key, { element }] of drawn) {
      if (keys.has(key)) continue;
      element.remove();
      drawn.delete(key);
    }
    placeInOrder(elements);
    let isMisplaced = false;
    // A note runs over several lines: how many is known once it is drawn.
    for (const index of indexes) {
      if (rows[index]?.kind !== "note") continue;
      const height = drawn.get(rowKey(rows[index]))?.element.offsetHeight;
      if (height && layout.measure(index, height)) isMisplaced = true;
    }
    content.style.height = `${layout.topOf(rows.length)}px`;
    host.tabIndex = current >= 0 ? -1 : 0;
    if (hadFocus && !host.contains(document.activeElement)) focus();
    if (isMisplaced) render();
  }

  /** Where the keyboard is, or would be: without a selection, that is the first row. */
  function currentIndex() {
    if (selectedIndex >= 0) return selectedIndex;
    const first = rows.findIndex(isStop);
    return first >= 0 ? first : rows.findIndex(isChoosable);
  }

  function elementFor(row: TreeRow, key: string): HTMLElement {
    const shown = look(row);
    const looks = JSON.stringify([row, shown]);
    const known = drawn.get(key);
    if (known?.looks === looks) return known.element;
    const element = drawRow(row, shown);
    element.dataset.key = key;
    known?.element.remove();
    drawn.set(key, { row, element, looks });
    return element;
  }

  function placeInOrder(elements: HTMLElement[]) {
    let next = content.firstChild;
    for (const element of elements) {
      if (element === next) next = next.nextSibling;
      else content.insertBefore(element, next);
    }
  }

  function indexOf(place: Place | undefined) {
    if (!place) return -1;
    const { rootId, relativePath } = place;
    return rows.findIndex(
      (row) => row.relativePath === relativePath && row.rootId === rootId && row.kind !== "note",
    );
  }

  function rowOfEvent({ target }: Event) {
    const key = (target as Element).closest<HTMLElement>("[data-key]")?.dataset.key;
    return key === undefined ? undefined : drawn.get(key)?.row;
  }

  function focus() {
    const row = rows[currentIndex()];
    const element = row && drawn.get(rowKey(row))?.element;
    (element ?? host).focus({ preventScroll: true });
  }

  function select(place: Place | undefined, index = indexOf(place)) {
    selected = place;
    selectedIndex = index;
    render();
  }

  function moveTo(index: number | undefined) {
    const row = index === undefined ? undefined : rows[index];
    if (index === undefined || !row) return;
    const top = layout.topOf(index);
    const bottom = top + layout.heightOf(index);
    if (top < host.scrollTop) host.scrollTop = top;
    else if (bottom > host.scrollTop + host.clientHeight)
      host.scrollTop = bottom - host.clientHeight;
    select(row, index);
    focus();
  }

  host.addEventListener("mousedown", (event) => {
    // The row takes the keyboard, not the button in it.
    if (rowOfEvent(event)) event.preventDefault();
    delete host.dataset.keys;
  });
  host.addEventListener("click", (event) => {
    const row = rowOfEvent(event);
    if (!row || row.kind === "note") return;
    select(row);
    focus();
    if ((event.target as Element).closest(".tree-chevron")) onToggle(row);
    else onActivate(row);
  });
  host.addEventListener("contextmenu", (event) => {
    event.preventDefault();
    const row = rowOfEvent(event);
    if (row) openMenu(row, event.clientX, event.clientY);
  });

  function openMenu(row: TreeRow, x: number, y: number) {
    if (row.kind === "note") return;
    select(row);
    onMenu(row, x, y);
  }

  host.addEventListener("keydown", (event) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    // A ring shows where the keyboard is, once it is used.
    host.dataset.keys = "";
    const { key } = event;
    const current = currentIndex();
    const row = rows[current];
    // Else nobody without a mouse could go from one project to the next.
    const isStopHere = row && !isStop(row) ? isChoosable : isStop;
    if (key === "ContextMenu" || (key === "F10" && event.shiftKey)) {
      const place = row && drawn.get(rowKey(row))?.element.getBoundingClientRect();
      if (place) openMenu(row, place.left + MENU_OFFSET, place.top + MENU_OFFSET);
    } else if (key === "Enter") {
      if (row) onActivate(row);
    } else if (row && (key === "ArrowLeft" || key === "ArrowRight")) {
      stepSideways(row, current, key);
    } else if (row && ["F2", "Delete"].includes(key)) {
      onKey?.(row, key);
    } else if (key.length === 1 && key !== " ") {
      moveTo(rowForText(rows, current, typedWith(key), isStopHere));
    } else {
      const pageSize = Math.floor(host.clientHeight / ROW_HEIGHT) - 1;
      const next = rowForKey(rows, current, key, isStopHere, pageSize);
      if (next === undefined) return;
      moveTo(next);
    }
    event.preventDefault();
  });

  function stepSideways(row: TreeRow, index: number, key: "ArrowLeft" | "ArrowRight") {
    if (row.kind !== "file" && row.open === (key === "ArrowLeft")) onToggle(row);
    else if (key === "ArrowLeft") moveTo(parentRow(rows, index));
    else if (row.open && rows[index + 1]?.kind !== "note") moveTo(index + 1);
  }

  function typedWith(letter: string) {
    clearTimeout(typingTimer);
    typingTimer = setTimeout(() => {
      typed = "";
    }, TYPING_PAUSE_MS);
    typed += letter;
    return typed;
  }

  return {
    /** Draws what changed; scroll position and keyboard stay where they are. */
    show(next: readonly TreeRow[]) {
      rows = next;
      layout.reset(next.length);
      select(selected);
    },
    /** The rows are the same but may look different. */
    refresh: render,
    /** The row may come later. */
    select: (place: Place | undefined) => select(place),
    selected: () => selected,
    /** The row that takes the selection over when this one disappears. */
    beside: (row: TreeRow) => rowBeside(rows, indexOf(row)),
    focus,
    /** After something slow: whoever has gone elsewhere meanwhile keeps the keyboard there. */
    reclaimFocus() {
      const { activeElement } = document;
      if (activeElement === document.body || host.contains(activeElement)) focus();
    },
  };
}

function rowKey({ kind, rootId, relativePath }: TreeRow) {
  return kind === "note" ? `${rootId} note` : `${rootId}\n${relativePath}`;
}

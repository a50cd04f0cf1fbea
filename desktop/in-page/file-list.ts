/*
 * Draws folder entries as rows and keeps two things apart: the row where the keyboard is,
 * `state.at`, and the set of selected names. Clicks and keys go through `moveTo` for the first and
 * `select` for the second, which reports to the owner through the input's callbacks. The list
 * knows no paths; entering folders and accepting are the owner's part. Rows are appended in
 * portions, so an entry's index in `state.shown` is also its row's index, if that row has been
 * drawn.
 */
import { lazy } from "../../common/lazy";
import type { FolderEntry } from "../window-operations";

const FOLDER_SHAPE = "M1.5 3.5h4.6l1.4 1.6h7v7.9h-13z";
const FILE_SHAPE = "M3.5 1.5h5.6l3.4 3.4v9.6h-9z";
const TYPE_AHEAD_MS = 800;
const ROW_HEIGHT = 28;
/** In a folder with many thousand entries the rest is drawn when the user gets there. */
const ROWS_AT_ONCE = 300;
const dateFormat = lazy(() => new Intl.DateTimeFormat());

interface FileListInput {
  list: HTMLElement;
  entryTemplate: DocumentFragment;
  multiple: boolean;
  /** With the entry that the user has just selected, if that is why. */
  onSelection(entry?: FolderEntry): void;
  /** A double click, or Enter. A file is selected by then. */
  onOpen(entry: FolderEntry): void;
  /** Enter with several entries selected, or with none. */
  onAccept(): void;
  /**
   * Backspace: the user wants the folder above.
   */
  onLeave(): void;
  /** The user begins to type a path. */
  onPath(start: string): void;
}

/** The entries of a folder: to move through, to select, and to find by their first letters. */
export function createFileList(input: FileListInput) {
  const { list, entryTemplate, multiple } = input;
  // Names rather than positions, so the selection holds when the same folder is shown with other
  // rows.
  const selected = new Set<string>();
  const state = {
    shown: [] as FolderEntry[],
    /** Where the keyboard is. */
    at: -1,
    typed: { text: "", until: 0 },
  };

  function show(entries: FolderEntry[], mark?: string) {
    state.shown = entries;
    // Emptied before `drawRows`, which takes the number of rows present as the place to go on
    // from.
    list.replaceChildren();
    drawRows(ROWS_AT_ONCE);
    list.scrollTop = 0;
    state.at = -1;
    // A name that isn't found gives -1, which marks no row.
    if (mark !== undefined) moveTo(entries.findIndex(({ name }) => name === mark));
    drawSelection();
    input.onSelection();
  }

  // `count` is the total wanted, not an addition: with 300 rows drawn, 600 appends those from 300
  // to 599, and a count of 300 or less appends nothing.
  function drawRows(count: number) {
    const drawn = list.childElementCount;
    const rows = state.shown.slice(drawn, count).map((entry, at) => entryRow(entry, drawn + at));
    list.append(...rows);
  }

  function entryRow({ name, directory, size, modifiedMs }: FolderEntry, index: number) {
    const row = (entryTemplate.cloneNode(true) as DocumentFragment).firstElementChild;
    if (!(row instanceof HTMLElement)) throw new Error("The entry's template is empty");
    row.id = `entry-${index}`;
    row.dataset.directory = String(directory);
    row.querySelector("path")?.setAttribute("d", directory ? FOLDER_SHAPE : FILE_SHAPE);
    // The template must hold its spans in this order: name, size, date.
    const [label, bytes, date] = row.querySelectorAll("span");
    if (label) label.textContent = name;
    if (label) label.title = name;
    if (bytes && !directory) bytes.textContent = sizeText(size);
    // A link to nothing has none.
    if (date && modifiedMs > 0) date.textContent = dateFormat().format(modifiedMs);
    row.addEventListener("click", (event) => {
      moveTo(index);
      select(name, event.ctrlKey || event.metaKey);
    });
    row.addEventListener("dblclick", () => open(index));
    return row;
  }

  function moveTo(index: number) {
    list.children[state.at]?.classList.remove("current");
    state.at = index;
    // End in a folder of 5000 entries asks for index 4999 while 300 rows exist; the rest must be
    // drawn first, or there is no row to mark and scroll to.
    if (index >= list.childElementCount) drawRows(index + ROWS_AT_ONCE);
    const row = list.children[index];
    row?.classList.add("current");
    row?.scrollIntoView({ block: "nearest" });
    list.setAttribute("aria-activedescendant", row?.id ?? "");
  }

  // With `add` the entry is toggled, without it the entry becomes the only one. From a and b, a
  // plain click on b leaves b, and one with Ctrl leaves a. Where only one may be selected, the
  // others go in either case.
  function select(name: string, add: boolean) {
    const isSelected = selected.has(name);
    if (!add || !multiple) selected.clear();
    if (isSelected && add) selected.delete(name);
    else selected.add(name);
    drawSelection();
    input.onSelection(state.shown.find((each) => each.name === name));
  }

  function drawSelection() {
    for (const row of list.querySelectorAll("[aria-selected=true]")) row.ariaSelected = "false";
    for (const each of selected) {
      // A selected name may have no row, being filtered out or not drawn yet.
      const row = list.children[state.shown.findIndex(({ name }) => name === each)];
      if (row) row.ariaSelected = "true";
    }
  }

  function open(index: number) {
    const entry = state.shown[index];
    if (!entry) return;
    if (!entry.directory) select(entry.name, false);
    input.onOpen(entry);
  }

  function moveWithKeys(event: KeyboardEvent) {
    const { key } = event;
    const last = state.shown.length - 1;
    // One row less than fits, so that a row of the old page stays in sight: a height of 280 holds
    // 10 rows and moves by 9.
    const page = Math.max(1, Math.floor(list.clientHeight / ROW_HEIGHT) - 1);
    const steps: Record<string, number> = {
      ArrowDown: state.at + 1,
      ArrowUp: state.at - 1,
      PageDown: state.at + page,
      PageUp: state.at - page,
      Home: 0,
      End: last,
    };
    const next = steps[key];
    const entry = state.shown[state.at];
    // Alt with an arrow is left alone here, as the dialog around the list uses it to go up.
    if (next !== undefined && !event.altKey) {
      // In an empty folder `last` is -1 and this gives 0, where there is no entry; hence the check
      // of `marked`.
      moveTo(Math.max(0, Math.min(next, last)));
      const marked = state.shown[state.at];
      // With Ctrl the keyboard moves and the selection stays, so that Space can toggle entries
      // that lie apart.
      if (marked && !event.ctrlKey) select(marked.name, event.shiftKey);
    } else if (key === "Enter") {
      // `open` would reduce the selection to a single file, so several are accepted as they are.
      if (selected.size > 1 || !entry) input.onAccept();
      else open(state.at);
    } else if (key === " " && entry) {
      select(entry.name, true);
    } else if (key === "Backspace") {
      input.onLeave();
    } else if ((key === "/" || key === "~") && !event.ctrlKey && !event.metaKey) {
      input.onPath(key);
    } else if (key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey) {
      typeAhead(event);
    } else {
      return;
    }
    // Also keeps "/" or "~" from being typed a second time into the path field, which has the
    // focus by now.
    event.preventDefault();
  }

  function typeAhead({ key, timeStamp }: KeyboardEvent) {
    // "r" and then "e" within 800 ms search for "re"; after a longer pause "e" starts a new
    // search.
    const text = (timeStamp < state.typed.until ? state.typed.text : "") + key.toLowerCase();
    state.typed = { text, until: timeStamp + TYPE_AHEAD_MS };
    const found = state.shown.findIndex(({ name }) => name.toLowerCase().startsWith(text));
    const entry = state.shown[found];
    if (!entry) return;
    moveTo(found);
    select(entry.name, false);
  }

  list.ariaMultiSelectable = String(multiple);
  list.addEventListener("keydown", moveWithKeys);
  list.addEventListener("scroll", () => {
    const { scrollTop, clientHeight, scrollHeight, childElementCount } = list;
    // Draws more once less than a full view is left below: with 300 rows of 28 and a height of
    // 280, past a `scrollTop` of 7840.
    if (scrollTop + 2 * clientHeight > scrollHeight) drawRows(childElementCount + ROWS_AT_ONCE);
  });

  return {
    /** Keeps what is selected; `mark` is where the keyboard is to be. */
    show,
    selectedNames: () => [...selected],
    isFolder: (name: string) => state.shown.some((entry) => entry.directory && entry.name === name),
    clearSelection: () => selected.clear(),
  };
}

function sizeText(bytes: number) {
  const units = ["B", "KB", "MB", "GB"];
  // 1536 gives power 1 and "1.5 KB". An empty file counts as 1 for the logarithm only and shows "0
  // B"; from 1024 GB on the unit stays GB.
  const power = Math.min(3, Math.floor(Math.log2(Math.max(1, bytes)) / 10));
  return `${(bytes / 1024 ** power).toFixed(power === 0 ? 0 : 1)} ${units[power]}`;
}

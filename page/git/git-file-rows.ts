/*
 * Shows the files of one section as rows, each with a button to open it and, where the section has
 * an action, a second button and a menu for it. The rows are kept in a map under the JSON of their
 * entry, so that a new status reuses the elements of unchanged files. The busy flag is shared by
 * the buttons, the menus and rows made later.
 */
import type { GitStatusEntry } from "../../common/git-status";
import { showDirectionControls } from "../../common/text-direction";
import { el } from "../shell/element";
import { openPopupMenu } from "../shell/popup-menu";
import { setChildren } from "../shell/set-children";
import { gitStatusRowLabel } from "./git-texts";

/** From the keyboard the menu opens a little inside the row. */
const MENU_OFFSET = 12;

interface RowAction {
  /** "Stage" or "Unstage". */
  name: string;
  sign: string;
  run(path: string): unknown;
}

interface GitFileListOptions {
  onOpen(entry: GitStatusEntry): unknown;
  /** None for conflicts. */
  action?: RowAction;
}

/** One section's files. A row stays the same element as long as it tells the same. */
export function createGitFileList(list: HTMLElement, { onOpen, action }: GitFileListOptions) {
  // Keyed by the whole entry, not the path: a file whose status changes gets a new row with a new
  // label.
  let rows = new Map<string, HTMLElement>();
  let isBusy = false;

  function makeRow(entry: GitStatusEntry): HTMLElement {
    const { path, renameFrom } = entry;
    const label = gitStatusRowLabel(entry);
    const name = showDirectionControls(path);
    const from = renameFrom === null ? "" : `. Renamed from ${showDirectionControls(renameFrom)}`;
    const open = el(
      "button",
      { type: "button", className: "git-file-open", title: name + from },
      el("span", { className: `git-file-kind git-${label}` }, label),
      el(
        "span",
        { className: "git-file-path cut-start truncate" },
        el("bdi", { dir: "ltr" }, name),
      ),
    );
    open.addEventListener("click", () => onOpen(entry));
    const row = el("li", { className: "git-file" }, open);
    if (action) addAction(row, open, entry, action);
    return row;
  }

  function addAction(
    row: HTMLElement,
    open: HTMLElement,
    { path }: GitStatusEntry,
    { name, sign, run }: RowAction,
  ) {
    // A row made during a change starts disabled, as setBusy only reaches the rows that are in the
    // list when it is called.
    const button = el(
      "button",
      {
        type: "button",
        className: "icon-button git-file-action",
        title: name,
        ariaLabel: `${name} ${path}`,
        disabled: isBusy,
      },
      sign,
    );
    // Stays on the action button alone, so a click on the name opens the file and does not run the
    // action.
    button.addEventListener("click", () => run(path));
    row.append(button);

    function openMenu(x: number, y: number) {
      openPopupMenu({
        label: `${path} actions`,
        x,
        y,
        entries: [{ label: name, enabled: !isBusy, run: () => run(path) }],
        attempt: async (choice) => void (await choice()),
        returnFocus: () => open.focus(),
      });
    }
    // The keyboard sends the same event, without a button. On a Mac, Ctrl makes a click one of these.
    row.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      const { left, top } = row.getBoundingClientRect();
      // With the mouse the menu opens at the pointer; otherwise the event's position is not used
      // and the row's corner serves instead.
      if (event.button === 2 || event.ctrlKey) openMenu(event.clientX, event.clientY);
      else openMenu(left + MENU_OFFSET, top + MENU_OFFSET);
    });
  }

  return {
    show(entries: readonly GitStatusEntry[]) {
      // Read before the list changes, as a removed row loses the focus; -1 means that the keyboard
      // was elsewhere.
      const focused = [...list.children].findIndex((row) => row.contains(document.activeElement));
      const known = rows;
      // Built anew from the current entries, so rows of vanished files drop out. Two equal entries
      // share a key and give one row.
      rows = new Map(
        entries.map((entry) => {
          const key = JSON.stringify(entry);
          return [key, known.get(key) ?? makeRow(entry)];
        }),
      );
      setChildren(list, [...rows.values()]);
      // The row that had the keyboard may be gone: the one in its place gets it.
      if (focused < 0 || list.contains(document.activeElement)) return;
      // If the last of three rows had the focus and two are left, the index 2 becomes 1. With no
      // rows left it is -1, which finds nothing, and the focus is not moved.
      const next = list.children[Math.min(focused, rows.size - 1)];
      // The first button of a row is the one that opens the file.
      next?.querySelector("button")?.focus();
    },
    setBusy(busy: boolean) {
      if (busy === isBusy) return;
      isBusy = busy;
      for (const button of list.querySelectorAll<HTMLButtonElement>(".git-file-action")) {
        button.disabled = busy;
      }
    },
  };
}

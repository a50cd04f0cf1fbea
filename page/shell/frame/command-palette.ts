/*
 * Runs one modal dialog that lists rows for a typed query and hands the id of the chosen row to
 * whoever asked. The dialog is wired once by the install function, which fills two module
 * variables; the exported ask and close functions go through these and do nothing before that.
 * Each request brings its own texts, row source and action, so the command palette is just one
 * kind of request.
 */
import { el } from "../element";
import { elements } from "../elements";
import { createModalQuestion } from "../modal-question";
import { requireRegion, SINGLE_REGIONS } from "../page-regions";
import {
  type CommandPaletteContext,
  filterCorvendexCommands,
  type PickerRow,
} from "./palette-commands";

export interface PickerRequest {
  title: string;
  placeholder: string;
  /** Shown when nothing matches. */
  empty: string;
  rows(query: string): readonly PickerRow[];
  execute(id: string): void;
}

let openPicker: ((request: PickerRequest) => Promise<void>) | undefined;
let closePicker: (() => void) | undefined;

/** Ends when the dialog closes. Asked while it is open, it only closes. */
export async function askCommandPicker(request: PickerRequest): Promise<void> {
  await openPicker?.(request);
}

/** For what is asked for past it: nobody would see it behind the dialog. */
export function closeCommandPicker(): void {
  closePicker?.();
}

export function askCommandPalette(
  context: () => CommandPaletteContext,
  execute: (id: string) => void,
): Promise<void> {
  return askCommandPicker({
    title: "COMMAND PALETTE",
    placeholder: "Type a command…",
    empty: "No matches.",
    // The context is fetched anew for every query, so the rows follow the state at each keystroke
    // and not the state when the palette was opened.
    rows: (query) => filterCorvendexCommands(query, context()),
    execute,
  });
}

export function installCommandPalette(): void {
  requireRegion(SINGLE_REGIONS.commandPalette);
  const { dialog, title, query, list, empty } = elements({
    dialog: "dialog#command-palette",
    title: "#command-palette-title",
    query: "input#command-palette-query",
    list: "#command-palette-list",
    empty: "#command-palette-empty",
  });
  const question = createModalQuestion<string>(dialog);
  // These rows and the children of the list have the same order, and the selected index is used
  // for both. Only paint replaces them together.
  let rows: readonly PickerRow[] = [];
  let rowsFor: PickerRequest["rows"] = () => [];
  let selected = 0;

  function paint() {
    rows = rowsFor(query.value);
    empty.hidden = rows.length > 0;
    list.replaceChildren(...rows.map(drawRow));
    // The selected position survives typing and is merely fitted to the new rows: with index 5 and
    // three rows left, it becomes 2.
    select(selected);
  }

  function drawRow({ id, title: name, category, shortcut }: PickerRow, index: number) {
    const main = el(
      "span",
      { className: "command-palette-main" },
      el("span", { className: "command-palette-title" }, name),
      el("span", { className: "command-palette-category" }, category),
    );
    // Rows stay out of the tab order because focus remains in the query field, which handles the
    // keys and names the selected row through aria-activedescendant.
    const row = el(
      "button",
      {
        type: "button",
        role: "option",
        tabIndex: -1,
        className: "command-palette-row",
        id: `command-palette-row-${index}`,
        onclick: () => question.close(id),
        // Rows that move below a resting pointer are not chosen by it.
        onpointermove: () => index !== selected && select(index),
      },
      main,
    );
    if (shortcut) row.append(el("span", { className: "command-palette-shortcut" }, shortcut));
    return row;
  }

  function select(index: number) {
    // With no rows the upper bound is -1 and the result 0. No child exists there, so
    // aria-activedescendant becomes empty and Enter finds nothing to choose.
    selected = Math.max(0, Math.min(index, rows.length - 1));
    for (const [at, row] of [...list.children].entries()) {
      row.classList.toggle("is-selected", at === selected);
      row.ariaSelected = String(at === selected);
    }
    const row = list.children[selected];
    row?.scrollIntoView({ block: "nearest" });
    query.setAttribute("aria-activedescendant", row?.id ?? "");
  }

  query.addEventListener("input", paint);
  query.addEventListener("keydown", (event) => {
    // While an input method composes text, Enter and the arrows belong to it and must not choose
    // or move a row.
    if (event.isComposing) return;
    const row = rows[selected];
    if (event.key === "ArrowDown") select(selected + 1);
    else if (event.key === "ArrowUp") select(selected - 1);
    // Left to itself, the field would only clear its text.
    else if (event.key === "Escape") question.close();
    else if (event.key !== "Enter") return;
    else if (row) question.close(row.id);
    event.preventDefault();
  });

  closePicker = () => question.close();
  openPicker = async (request) => {
    if (question.isOpen()) {
      question.close();
      return;
    }
    const chosen = await question.ask(() => {
      title.textContent = request.title;
      empty.textContent = request.empty;
      query.placeholder = request.placeholder;
      query.value = "";
      selected = 0;
      rowsFor = request.rows;
      // Setting the query's value from a script fires no input event, so the first rows have to be
      // painted here, after the row source and the index are set.
      paint();
    });
    list.replaceChildren();
    // The action runs only after the dialog has ended, so it may open a dialog of its own. Closing
    // without a choice gives undefined and runs nothing.
    if (chosen !== undefined) request.execute(chosen);
  };
}

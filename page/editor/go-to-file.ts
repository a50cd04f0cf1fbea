/*
 * Shows a dialog that searches for files as the user types and answers the one picked. Each input
 * starts a search whose answer replaces the rows and selects the first; arrow keys and the pointer
 * move the selection, Enter or a click closes the dialog with a file. The focus stays in the query
 * field throughout. `found` and the rows in the list must stay in the same order, since `selected`
 * indexes both.
 */
import type { QuickOpenEntry } from "../../common/quick-open";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { fileIcon, resolveFileIcon } from "../shell/file-icons";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import { fileNameOf } from "./document-session";
import { createModalPrompt } from "./modal-prompt";

type Search = (query: string) => Promise<QuickOpenEntry[]>;

let openPicker: ((search: Search) => Promise<QuickOpenEntry | undefined>) | undefined;

/** Lets the user pick one of the files that `search` finds for what is typed. */
export async function askGoToFile(search: Search): Promise<QuickOpenEntry | undefined> {
  return openPicker?.(search);
}

/** -1 stands for no row. */
function clampGoToFileSelection(index: number, length: number): number {
  return length === 0 ? -1 : Math.max(0, Math.min(index, length - 1));
}

/**
 * Up from no row counts from behind the end: with 5 rows, -1 becomes 5 and then 4, the last. Down
 * from -1 gives 0. There is no wrapping: down from 4 stays at 4.
 */
function moveGoToFileSelection(index: number, delta: number, length: number): number {
  const from = index < 0 && delta < 0 ? length : index;
  return clampGoToFileSelection(from + delta, length);
}

export function installGoToFilePicker(): void {
  requireRegion(SINGLE_REGIONS.goToFile);
  const { dialog, title, query, list, empty } = elements({
    dialog: "dialog#go-to-file",
    title: "#go-to-file-title",
    query: "input#go-to-file-query",
    list: "#go-to-file-list",
    empty: "#go-to-file-empty",
  });
  const prompt = createModalPrompt<QuickOpenEntry>(dialog, query, choose);
  let search: Search = async () => [];
  let found: QuickOpenEntry[] = [];
  let selected = -1;
  /** Of the latest search: the answers of earlier ones come too late. */
  let generation = 0;
  // The promise of the newest refresh, which `choose` waits for.
  let latest = Promise.resolve();

  async function refresh() {
    generation += 1;
    const own = generation;
    // What was found before is better than nothing.
    const answer = await search(query.value).catch(() => undefined);
    // An answer is dropped if its search failed, a newer one has started or the dialog was closed
    // meanwhile.
    if (!answer || own !== generation || !prompt.isOpen()) return;
    found = answer;
    list.replaceChildren(...found.map(row));
    empty.hidden = found.length > 0;
    // Comes last because it reads both `found` and the new rows.
    select(0);
  }

  function row(file: QuickOpenEntry, index: number) {
    const { rootLabel, relativePath } = file;
    const name = fileNameOf(relativePath);
    const detail = `${rootLabel} / ${relativePath}`;
    const option = el(
      "button",
      { type: "button", className: "go-to-file-row", role: "option", tabIndex: -1, title: detail },
      fileIcon(resolveFileIcon(name, false)),
      el("span", { className: "go-to-file-name" }, name),
      el("span", { className: "go-to-file-detail" }, detail),
    );
    // The query field names the selected row by this id, as the row itself never gets the focus
    // from the keyboard.
    option.id = `go-to-file-row-${index}`;
    // Rows that move below a resting pointer are not chosen by it.
    option.addEventListener("pointermove", () => index !== selected && select(index));
    option.addEventListener("click", () => prompt.close(file));
    return option;
  }

  /** Who types a name and Enter in one go means what is found for the whole name. */
  async function choose() {
    await latest;
    // With nothing found, `selected` is -1 and this is undefined, so the dialog stays open.
    const chosen = found[selected];
    if (chosen) prompt.close(chosen);
  }

  function select(index: number) {
    selected = clampGoToFileSelection(index, found.length);
    [...list.children].forEach((option, at) => {
      option.ariaSelected = String(at === selected);
    });
    const option = list.children[selected];
    option?.scrollIntoView({ block: "nearest" });
    if (option) query.setAttribute("aria-activedescendant", option.id);
    else query.removeAttribute("aria-activedescendant");
  }

  query.addEventListener("input", () => {
    latest = refresh();
  });
  query.addEventListener("keydown", (event) => {
    const delta = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (delta === undefined) return;
    // Otherwise the arrow would also move the caret in the query.
    event.preventDefault();
    select(moveGoToFileSelection(selected, delta, found.length));
  });

  openPicker = (nextSearch) =>
    prompt.ask(() => {
      // Must be set before `refresh` below, which calls it right away with the emptied query.
      search = nextSearch;
      found = [];
      list.replaceChildren();
      empty.hidden = true;
      title.textContent = "GO TO FILE";
      query.value = "";
      latest = refresh();
    });
}

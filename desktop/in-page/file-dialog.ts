import type { FileDialogRequest, FolderEntry, FolderListing } from "../window-questions";
import markup from "./file-dialog.html";
import { openOverlay } from "./overlay";

type ListFolder = (path: string) => Promise<FolderListing>;

const FOLDER_SHAPE = "M1.5 3.5h4.6l1.4 1.6h7v7.9h-13z";
const FILE_SHAPE = "M3.5 1.5h5.6l3.4 3.4v9.6h-9z";
const TYPE_AHEAD_MS = 800;
/** In a folder with many thousand entries the rest is drawn when the user gets there. */
const ROWS_AT_ONCE = 300;
const DATE_FORMAT = new Intl.DateTimeFormat();

/** Settles with the chosen absolute paths; with none when the user cancels. */
export function showFileDialog(
  request: FileDialogRequest,
  listFolder: ListFolder,
  onOpen: (close: () => void) => void,
): Promise<string[]> {
  return new Promise((resolve) => {
    let chosen: string[] = [];
    const { dialog, part, close } = openOverlay(markup, () => resolve(chosen));
    onOpen(close);

    const parts = {
      path: part<HTMLInputElement>(".path"),
      list: part(".list"),
      note: part(".note"),
      name: part<HTMLInputElement>(".name"),
      filter: part<HTMLSelectElement>(".filter"),
      showHidden: part<HTMLInputElement>(".show-hidden"),
      accept: part<HTMLButtonElement>(".accept"),
    };
    const entryTemplate = part<HTMLTemplateElement>("template").content;
    const state = {
      listing: { path: request.folder, separator: "/", entries: [] } as FolderListing,
      shown: [] as FolderEntry[],
      /** Where the keyboard is. */
      at: -1,
      selected: new Set<string>(),
      typed: { text: "", until: 0 },
      visit: 0,
    };

    part("h2").textContent = request.title;
    parts.accept.textContent = request.button;
    parts.name.value = request.name;
    parts.showHidden.checked = request.showHidden;
    part(".name-row").hidden = request.kind !== "save";
    parts.filter.hidden = request.filters.length === 0;
    parts.filter.append(...request.filters.map(({ name }, index) => new Option(name, `${index}`)));
    parts.list.ariaMultiSelectable = String(request.multiple);
    part("nav").append(
      ...request.places.map(({ name, path }) => {
        const place = document.createElement("button");
        place.textContent = name;
        place.title = path;
        place.addEventListener("click", () => visit(path));
        return place;
      }),
    );

    const fullPath = (name: string) => {
      const { path, separator } = state.listing;
      return path.endsWith(separator) ? path + name : path + separator + name;
    };

    async function visit(path: string, mark?: string) {
      state.visit += 1;
      const own = state.visit;
      const listing = await listFolder(path);
      if (own !== state.visit) return;
      if (listing.error) {
        parts.note.textContent = listing.error;
        return;
      }
      state.listing = listing;
      state.selected.clear();
      parts.path.value = listing.path;
      for (const place of part("nav").querySelectorAll("button")) {
        place.ariaCurrent = String(place.title === listing.path);
      }
      drawList(mark);
    }

    function drawList(mark?: string) {
      const { extensions = [] } = request.filters[parts.filter.selectedIndex] ?? {};
      state.shown = state.listing.entries.filter(
        ({ name, directory, hidden }) =>
          // A file such as ".env" is hidden, and yet what a filter for "env" asks for.
          (parts.showHidden.checked || !hidden || extensions.includes(name.slice(1))) &&
          (directory || request.kind !== "folder") &&
          (directory || matches(name, extensions)),
      );
      parts.list.replaceChildren();
      drawRows(ROWS_AT_ONCE);
      parts.list.scrollTop = 0;
      parts.note.textContent = "";
      state.at = -1;
      if (mark !== undefined) moveTo(state.shown.findIndex(({ name }) => name === mark));
      drawSelection();
    }

    function drawRows(count: number) {
      const drawn = parts.list.childElementCount;
      const rows = state.shown.slice(drawn, count).map((entry, at) => entryRow(entry, drawn + at));
      parts.list.append(...rows);
    }

    function entryRow({ name, directory, size, modifiedMs }: FolderEntry, index: number) {
      const row = (entryTemplate.cloneNode(true) as DocumentFragment).firstElementChild;
      if (!(row instanceof HTMLElement)) throw new Error("The entry's template is empty");
      row.id = `entry-${index}`;
      row.dataset.directory = String(directory);
      row.querySelector("path")?.setAttribute("d", directory ? FOLDER_SHAPE : FILE_SHAPE);
      const [label, bytes, date] = row.querySelectorAll("span");
      if (label) label.textContent = name;
      if (label) label.title = name;
      if (bytes && !directory) bytes.textContent = sizeText(size);
      // A link to nothing has none.
      if (date && modifiedMs > 0) date.textContent = DATE_FORMAT.format(modifiedMs);
      row.addEventListener("click", (event) => {
        moveTo(index);
        select(name, event.ctrlKey || event.metaKey);
      });
      row.addEventListener("dblclick", () => openEntry(index));
      return row;
    }

    function moveTo(index: number) {
      parts.list.children[state.at]?.classList.remove("current");
      state.at = index;
      if (index >= parts.list.childElementCount) drawRows(index + ROWS_AT_ONCE);
      const row = parts.list.children[index];
      row?.classList.add("current");
      row?.scrollIntoView({ block: "nearest" });
      parts.list.setAttribute("aria-activedescendant", row?.id ?? "");
    }

    function select(name: string, add: boolean) {
      const isSelected = state.selected.has(name);
      if (!add || !request.multiple) state.selected.clear();
      if (isSelected && add) state.selected.delete(name);
      else state.selected.add(name);
      const entry = state.shown.find((each) => each.name === name);
      if (request.kind === "save" && entry && !entry.directory) parts.name.value = name;
      drawSelection();
    }

    function drawSelection() {
      for (const row of parts.list.querySelectorAll("[aria-selected=true]")) {
        row.ariaSelected = "false";
      }
      for (const selected of state.selected) {
        const row = parts.list.children[state.shown.findIndex(({ name }) => name === selected)];
        if (row) row.ariaSelected = "true";
      }
      parts.accept.disabled =
        request.kind === "save"
          ? parts.name.value.trim() === ""
          : request.kind === "open" && state.selected.size === 0;
    }

    function openEntry(index: number) {
      const entry = state.shown[index];
      if (!entry) return;
      if (entry.directory) {
        void visit(fullPath(entry.name));
      } else {
        select(entry.name, false);
        accept();
      }
    }

    function accept() {
      if (request.kind === "save") {
        void acceptName();
        return;
      }
      const names = [...state.selected];
      const folder = state.shown.find(({ name, directory }) => directory && name === names[0]);
      if (request.kind === "open" && folder) {
        void visit(fullPath(folder.name));
        return;
      }
      // With nothing selected the folder that is shown is meant.
      const isFolderShown = request.kind === "folder" && names.length === 0;
      finish(isFolderShown ? [state.listing.path] : names.map(fullPath));
    }

    async function acceptName() {
      const name = parts.name.value.trim();
      if (name === "") return;
      if (name.includes("/") || name.includes(state.listing.separator)) {
        await visitTyped(name.startsWith("/") ? name : fullPath(name));
        return;
      }
      // Somebody may have written it since the folder was shown.
      const { entries } = await listFolder(state.listing.path);
      const existing = entries.find((entry) => entry.name === name);
      if (existing?.directory) void visit(fullPath(name));
      else if (!existing || (await askReplace(name))) finish([fullPath(name)]);
    }

    function finish(paths: string[]) {
      if (paths.length === 0) return;
      chosen = paths;
      close();
    }

    /** A folder is entered; a file is chosen, or named where a new one is to be saved. */
    async function visitTyped(path: string) {
      const trimmed = path.length > 1 ? path.replace(/[/\\]+$/, "") : path;
      const at = Math.max(trimmed.lastIndexOf("/"), trimmed.lastIndexOf("\\"));
      const folder = trimmed.slice(0, at) || trimmed.slice(0, at + 1);
      const name = trimmed.slice(at + 1);
      const above = name === "" ? undefined : await listFolder(folder);
      const entry = above?.entries.find((each) => each.name === name);
      if (!above || above.error || !entry || entry.directory) {
        const isNew = request.kind === "save" && above && !above.error && !entry;
        await visit(isNew ? folder : trimmed);
        if (isNew) parts.name.value = name;
      } else if (request.kind === "open") {
        finish([path]);
      } else {
        await visit(folder, name);
        if (request.kind === "save") parts.name.value = name;
      }
      drawSelection();
    }

    /** Puts the rest of the first folder that fits behind what was typed, selected. */
    async function completePath() {
      const { value, selectionEnd } = parts.path;
      const at = Math.max(value.lastIndexOf("/"), value.lastIndexOf("\\"));
      const start = value.slice(at + 1);
      if (at < 0 || start === "" || selectionEnd !== value.length) return;
      const { entries } = await listFolder(value.slice(0, at) || value.slice(0, at + 1));
      const entry = entries.find(
        ({ name, directory }) =>
          (directory || request.kind !== "folder") &&
          name.toLowerCase().startsWith(start.toLowerCase()),
      );
      if (!entry || parts.path.value !== value) return;
      parts.path.value = value + entry.name.slice(start.length);
      parts.path.setSelectionRange(value.length, parts.path.value.length);
    }

    function moveWithKeys(event: KeyboardEvent) {
      const { key } = event;
      const last = state.shown.length - 1;
      const page = Math.max(1, Math.floor(parts.list.clientHeight / 28) - 1);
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
      if (next !== undefined && !event.altKey) {
        moveTo(Math.max(0, Math.min(next, last)));
        const marked = state.shown[state.at];
        if (marked && !event.ctrlKey) select(marked.name, event.shiftKey);
      } else if (key === "Enter") {
        if (state.selected.size > 1) accept();
        else openEntry(state.at);
      } else if (key === " " && entry) {
        select(entry.name, true);
      } else if (key === "Backspace") {
        goUp();
      } else if (key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey) {
        typeAhead(event);
      } else {
        return;
      }
      event.preventDefault();
    }

    function typeAhead({ key, timeStamp }: KeyboardEvent) {
      const text = (timeStamp < state.typed.until ? state.typed.text : "") + key.toLowerCase();
      state.typed = { text, until: timeStamp + TYPE_AHEAD_MS };
      const found = state.shown.findIndex(({ name }) => name.toLowerCase().startsWith(text));
      const entry = state.shown[found];
      if (!entry) return;
      moveTo(found);
      select(entry.name, false);
    }

    function goUp() {
      const { path, separator } = state.listing;
      const at = path.lastIndexOf(separator);
      const name = path.slice(at + 1);
      if (name !== "") void visit(path.slice(0, at) || separator, name);
    }

    parts.list.addEventListener("keydown", moveWithKeys);
    parts.list.addEventListener("scroll", () => {
      const { scrollTop, clientHeight, scrollHeight, childElementCount } = parts.list;
      if (scrollTop + 2 * clientHeight > scrollHeight) drawRows(childElementCount + ROWS_AT_ONCE);
    });
    parts.path.addEventListener("input", (event) => {
      if ((event as InputEvent).inputType === "insertText") void completePath();
    });
    parts.path.addEventListener("keydown", (event) => {
      const { selectionStart, selectionEnd, value } = parts.path;
      if (event.key === "Enter") void visitTyped(value);
      else if (event.key === "ArrowDown") parts.list.focus();
      else if (event.key === "Tab" && !event.shiftKey && selectionStart !== selectionEnd) {
        parts.path.setSelectionRange(value.length, value.length);
      } else return;
      event.preventDefault();
    });
    parts.name.addEventListener("input", drawSelection);
    parts.name.addEventListener("keydown", (event) => {
      if (event.key === "Enter") accept();
    });
    parts.filter.addEventListener("change", () => drawList());
    parts.showHidden.addEventListener("change", () => drawList());
    dialog.addEventListener("keydown", (event) => {
      if (event.altKey && event.key === "ArrowUp") goUp();
      else if (event.ctrlKey && event.key === "h") parts.showHidden.click();
      else if (event.ctrlKey && event.key === "l") parts.path.select();
      else return;
      event.preventDefault();
    });
    part(".up").addEventListener("click", goUp);
    part(".cancel").addEventListener("click", close);
    parts.accept.addEventListener("click", accept);

    void visit(request.folder);
    if (request.kind === "save") {
      const dot = request.name.lastIndexOf(".");
      parts.name.focus();
      parts.name.setSelectionRange(0, dot > 0 ? dot : request.name.length);
    } else {
      parts.list.focus();
    }
  });
}

function askReplace(name: string): Promise<boolean> {
  return new Promise((resolve) => {
    let replace = false;
    const { part, close } = openOverlay(
      `<dialog class="question" role="alertdialog" aria-labelledby="question">
        <p id="question"></p>
        <footer>
          <button class="cancel" type="button" autofocus>Cancel</button>
          <button class="accept" type="button">Replace</button>
        </footer>
      </dialog>`,
      () => resolve(replace),
    );
    part("p").textContent = `“${name}” already exists. Replace it?`;
    part(".cancel").addEventListener("click", close);
    part(".accept").addEventListener("click", () => {
      replace = true;
      close();
    });
  });
}

function matches(name: string, extensions: string[]) {
  return (
    extensions.length === 0 ||
    extensions.includes("*") ||
    extensions.some((extension) => name.toLowerCase().endsWith(`.${extension.toLowerCase()}`))
  );
}

function sizeText(bytes: number) {
  const units = ["B", "KB", "MB", "GB"];
  const power = Math.min(3, Math.floor(Math.log2(Math.max(1, bytes)) / 10));
  return `${(bytes / 1024 ** power).toFixed(power === 0 ? 0 : 1)} ${units[power]}`;
}

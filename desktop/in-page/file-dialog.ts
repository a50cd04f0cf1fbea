/*
 * Shows an overlay for opening files, choosing a folder or naming a file to save, and resolves
 * once it closes. `visit` fetches a folder into `state.listing`, `drawList` filters it, and the
 * file list shows the result. Selections, typed paths and typed names come together in `accept`,
 * which enters a folder, asks about replacing, or ends through `finish`. Since folders arrive
 * asynchronously, each request takes a number from `state.visit`, and an answer whose number is no
 * longer the newest is dropped.
 */
import { shortcutKey } from "../../common/shortcut-key";
import type { FileDialogRequest, FolderListing } from "../window-operations";
import markup from "./file-dialog.html";
import { createFileList } from "./file-list";
import { openOverlay } from "./overlay";
import { completeTypedPath, splitPath } from "./typed-path";

type ListFolder = (path: string) => Promise<FolderListing>;

/** Settles with the chosen absolute paths; with none when the user cancels. */
export function showFileDialog(
  request: FileDialogRequest,
  listFolder: ListFolder,
  onOpen: (close: () => void) => void,
): Promise<string[]> {
  return new Promise((resolve) => {
    let chosen: string[] = [];
    // Every way of closing ends in this callback. `finish` fills `chosen` before it closes; the
    // others leave it empty, which means cancelled.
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
    const state = {
      listing: { path: request.folder, separator: "/", entries: [] } as FolderListing,
      /** The newest folder that the user asked for, and the newest that was answered. */
      visit: 0,
      answered: 0,
    };
    const files = createFileList({
      list: parts.list,
      entryTemplate: part<HTMLTemplateElement>("template").content,
      multiple: request.multiple,
      onSelection(entry) {
        // Drops a path that was typed but not confirmed. Otherwise `isPathTyped` would stay true
        // and `accept` would follow the path instead of the selection.
        if (entry) parts.path.value = state.listing.path;
        if (request.kind === "save" && entry && !entry.directory) parts.name.value = entry.name;
        paintAccept();
      },
      onOpen({ name, directory }) {
        // While another folder is on its way the list still shows the old one, and `fullPath`
        // would join the name to the old path.
        if (isLeft()) return;
        if (directory) void visit(fullPath(name));
        else void accept();
      },
      onAccept() {
        if (!isLeft()) void accept();
      },
      onLeave: goUp,
      onPath(start) {
        parts.path.value = start;
        parts.path.focus();
        // Setting a field's value from a script fires no input event, so the button is painted by
        // hand.
        paintAccept();
      },
    });

    part("h2").textContent = request.title;
    parts.accept.textContent = request.button;
    parts.path.value = request.folder;
    parts.name.value = request.name;
    parts.showHidden.checked = request.showHidden;
    part(".name-row").hidden = request.kind !== "save";
    parts.filter.hidden = request.filters.length === 0;
    parts.filter.append(...request.filters.map(({ name }, index) => new Option(name, `${index}`)));
    part("nav").append(
      ...request.places.map(({ name, path }) => {
        const place = document.createElement("button");
        place.textContent = name;
        place.title = path;
        place.addEventListener("click", () => visit(path));
        return place;
      }),
    );

    const fullPath = (name: string) => pathIn(state.listing, name);
    /** The user has asked for another folder already than the one that is shown. */
    const isLeft = () => state.answered !== state.visit;

    /** True when the folder is shown now. */
    async function visit(path: string, mark?: string): Promise<boolean> {
      // With a slow request 1 and then a request 2, answer 1 finds `state.visit` at 2 and is
      // dropped, in whatever order the two arrive.
      state.visit += 1;
      const own = state.visit;
      const pathBefore = parts.path.value;
      const listing = await listFolder(path);
      if (own !== state.visit) return false;
      // Set before the check for an error: after a failed visit the old folder is still shown, and
      // must be usable again.
      state.answered = own;
      if (listing.error) {
        parts.note.textContent = listing.error;
        return false;
      }
      state.listing = listing;
      // The selection holds bare names, which would otherwise be joined to the new folder's path.
      files.clearSelection();
      // What the user has typed meanwhile stays.
      if (parts.path.value === pathBefore) parts.path.value = listing.path;
      for (const place of part("nav").querySelectorAll("button")) {
        place.ariaCurrent = String(place.title === listing.path);
      }
      drawList(mark);
      return true;
    }

    function drawList(mark?: string) {
      // Without filters the index is -1, so `extensions` is empty and `matches` lets every name
      // pass.
      const { extensions = [] } = request.filters[parts.filter.selectedIndex] ?? {};
      const entries = state.listing.entries.filter(
        ({ name, directory, hidden }) =>
          // A file such as ".env" is hidden, and yet what a filter for "env" asks for.
          (parts.showHidden.checked || !hidden || extensions.includes(name.slice(1))) &&
          (directory || request.kind !== "folder") &&
          (directory || matches(name, extensions)),
      );
      parts.note.textContent = "";
      files.show(entries, mark);
    }

    /** A typed path is what the user means, even before Enter has confirmed it. */
    const isPathTyped = () => parts.path.value !== state.listing.path;

    function paintAccept() {
      // Stays false for a folder dialog, since the folder that is shown can be accepted with
      // nothing selected.
      const isNothingChosen =
        request.kind === "save"
          ? parts.name.value.trim() === ""
          : request.kind === "open" && files.selectedNames().length === 0;
      parts.accept.disabled = isNothingChosen && !isPathTyped();
    }

    async function accept() {
      if (isLeft() && !isPathTyped()) return;
      // `visitTyped` closes the dialog itself when a file to open was typed, and answers nothing
      // then. After a typed folder it goes on here: a folder dialog accepts that folder, an open
      // dialog has no selection left and stays.
      if (isPathTyped() && !(await visitTyped(parts.path.value))) return;
      if (request.kind === "save") {
        void acceptName();
        return;
      }
      const names = files.selectedNames();
      const [first] = names;
      if (request.kind === "open" && first !== undefined && files.isFolder(first)) {
        void visit(fullPath(first));
        return;
      }
      // With nothing selected the folder that is shown is meant.
      const isFolderShown = request.kind === "folder" && names.length === 0;
      finish(isFolderShown ? [state.listing.path] : names.map(fullPath));
    }

    async function acceptName() {
      const name = parts.name.value.trim();
      if (name === "") return;
      // The name is a path. For "notes/a.txt", `visitTyped` shows the folder "notes" and puts
      // "a.txt" in the field, so the call below sees a bare name and the recursion ends.
      if (name.includes("/") || name.includes(state.listing.separator)) {
        const found = await visitTyped(name);
        if (found === "folder") parts.name.value = request.name;
        else if (found === "file") await acceptName();
        return;
      }
      // Somebody may have written it since the folder was shown.
      if (!(await visit(state.listing.path, name))) return;
      const existing = state.listing.entries.find((entry) => isSameName(entry.name, name));
      if (existing?.directory) void visit(fullPath(name));
      else if (!existing || (await askReplace(name))) finish([fullPath(name)]);
    }

    function finish(paths: string[]) {
      // An empty result would read as cancelled to the caller, so the dialog stays open instead.
      if (paths.length === 0) return;
      chosen = paths;
      close();
    }

    /**
     * A folder is entered; a file is chosen, or named where one is to be saved. Answers what is shown
     * now, if that is what was typed.
     */
    async function visitTyped(typed: string): Promise<"folder" | "file" | undefined> {
      // Takes a number of its own, as the folder above is fetched before `visit` is called;
      // anything the user asks for meanwhile makes this call give up.
      state.visit += 1;
      const own = state.visit;
      // Starting with a slash, a backslash, "~" or a drive letter it stands by itself; anything
      // else counts from the folder shown, so "src" in "/home/me" becomes "/home/me/src".
      const path = /^(?:[/\\~]|[a-z]:)/i.test(typed) ? typed : fullPath(typed);
      // The condition on the length keeps "/" from being trimmed to nothing.
      const trimmed = path.length > 1 ? path.replace(/[/\\]+$/, "") : path;
      const { folder, name } = splitPath(trimmed);
      // Without a folder before it, such as "~", it is one itself.
      const above = folder === "" || name === "" ? undefined : await listFolder(folder);
      if (own !== state.visit) return undefined;
      const entry = above?.entries.find((each) => each.name === name);
      if (!above || above.error || !entry || entry.directory) {
        const isFile = request.kind === "save" && trimmed === path;
        // A file that does not exist yet, as "/tmp/new.txt": its folder is shown and the name is
        // kept. "/tmp/new/" ends in a separator, so it is taken for a folder and visited as typed.
        const isNew = isFile && above && !above.error && !entry;
        const isShown = await visit(isNew ? folder : trimmed);
        if (!isShown || !isNew) return isShown ? "folder" : undefined;
      } else if (request.kind === "open") {
        finish([pathIn(above, name)]);
        // An existing file, where none is to be opened: its folder is shown, with the keyboard on
        // the file if it is listed.
        return undefined;
      } else if (!(await visit(folder, name))) {
        return undefined;
      }
      if (request.kind === "save") parts.name.value = name;
      paintAccept();
      return request.kind === "save" ? "file" : undefined;
    }

    function goUp() {
      const { path, separator } = state.listing;
      // From "/home/me" it goes to "/home" and marks "me". From "/home" the part before the
      // separator is empty, so the separator itself is the path; at "/" no name is left and
      // nothing happens.
      const at = path.lastIndexOf(separator);
      const name = path.slice(at + 1);
      if (name !== "") void visit(path.slice(0, at) || separator, name);
    }

    completeTypedPath(
      parts.path,
      listFolder,
      ({ directory }) => directory || request.kind !== "folder",
    );
    parts.path.addEventListener("input", paintAccept);
    parts.path.addEventListener("keydown", (event) => {
      // In a folder dialog the first Enter goes to the typed path; once the field equals the
      // folder shown, the next one accepts it.
      const isConfirmed = request.kind === "folder" && !isPathTyped();
      if (event.key === "Enter") void (isConfirmed ? accept() : visitTyped(parts.path.value));
      else if (event.key === "ArrowDown") parts.list.focus();
      else return;
      event.preventDefault();
    });
    parts.name.addEventListener("input", paintAccept);
    parts.name.addEventListener("keydown", (event) => {
      if (event.key === "Enter") void accept();
    });
    // Wrapped, or the event would arrive as `mark`.
    parts.filter.addEventListener("change", () => drawList());
    parts.showHidden.addEventListener("change", () => drawList());
    dialog.addEventListener("keydown", (event) => {
      const letter = shortcutKey(event);
      // A click from a script fires the change event too, which draws the list again.
      if (event.altKey && event.key === "ArrowUp") goUp();
      else if (event.ctrlKey && letter === "h") parts.showHidden.click();
      else if (event.ctrlKey && letter === "l") parts.path.select();
      else return;
      event.preventDefault();
    });
    part(".up").addEventListener("click", goUp);
    part(".cancel").addEventListener("click", close);
    parts.accept.addEventListener("click", () => void accept());

    // Runs at once up to its first await, so `state.visit` is already 1 when the next line copies
    // it.
    void visit(request.folder);
    // Its path is shown already, and can be accepted.
    state.answered = state.visit;
    if (request.kind === "save") {
      // Selects the name without its ending: "report" in "report.pdf". In ".env" the dot is at 0,
      // so all of it is selected.
      const dot = request.name.lastIndexOf(".");
      parts.name.focus();
      parts.name.setSelectionRange(0, dot > 0 ? dot : request.name.length);
    } else {
      parts.list.focus();
    }
  });
}

function pathIn({ path, separator }: FolderListing, name: string) {
  // A root ends with the separator already: "/" and "etc" give "/etc", not "//etc".
  return path.endsWith(separator) ? path + name : path + separator + name;
}

/** Outside Linux a file is usually found by its name in any letter case, and would be replaced. */
function isSameName(one: string, other: string) {
  if (navigator.platform.startsWith("Linux")) return one === other;
  // Normalised, since "é" may be one character or a letter with an accent after it.
  return one.normalize().toLowerCase() === other.normalize().toLowerCase();
}

function askReplace(name: string): Promise<boolean> {
  return new Promise((resolve) => {
    // Stays false however the question is closed, unless Replace is pressed.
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

/**
 * Compares the end of the name, so "tar.gz" works as an extension and "a.TAR.GZ" matches it. An
 * empty list or "*" accepts every name.
 */
function matches(name: string, extensions: string[]) {
  return (
    extensions.length === 0 ||
    extensions.includes("*") ||
    extensions.some((extension) => name.toLowerCase().endsWith(`.${extension.toLowerCase()}`))
  );
}

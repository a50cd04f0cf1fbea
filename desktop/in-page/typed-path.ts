import type { FolderEntry, FolderListing } from "../window-operations";

/** Of either kind of path: the user may type slashes on Windows too. */
export function splitPath(path: string): { folder: string; name: string } {
  const at = Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\"));
  if (at < 0) return { folder: "", name: path };
  return { folder: path.slice(0, at) || path.slice(0, at + 1), name: path.slice(at + 1) };
}

/**
 * While a path is typed, puts the rest of the first entry that fits behind it, selected. Tab keeps it,
 * and further letters replace it.
 */
export function completeTypedPath(
  field: HTMLInputElement,
  listFolder: (path: string) => Promise<FolderListing>,
  isWanted: (entry: FolderEntry) => boolean,
): void {
  async function complete() {
    const { value, selectionEnd } = field;
    const { folder, name } = splitPath(value);
    if (folder === "" || name === "" || selectionEnd !== value.length) return;
    const { entries } = await listFolder(folder);
    const start = name.toLowerCase();
    const entry = entries.find(
      (each) => isWanted(each) && each.name.toLowerCase().startsWith(start),
    );
    if (!entry || field.value !== value) return;
    field.value = value + entry.name.slice(name.length);
    field.setSelectionRange(value.length, field.value.length);
  }

  field.addEventListener("input", (event) => {
    if ((event as InputEvent).inputType === "insertText") void complete();
  });
  field.addEventListener("keydown", (event) => {
    const { selectionStart, selectionEnd, value } = field;
    if (event.key !== "Tab" || event.shiftKey || selectionStart === selectionEnd) return;
    field.setSelectionRange(value.length, value.length);
    event.preventDefault();
  });
}

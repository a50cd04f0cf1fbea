/*
 * Builds the context menu of a file or folder and carries out creating, renaming and trashing.
 * Each of these first gets the user's consent or a name, then changes the disk through the main
 * process, and only after that the listings and the selection. All three end in `showChange`,
 * which tells the other panels and lists the folder concerned anew. Failures are thrown to whoever
 * ran the action, except those short enough to show in the name dialog.
 */
import type { FilesystemChange } from "../../common/filesystem-events";
import type { ProjectFileRef } from "../../common/projects";
import { askConfirm } from "../shell/dialogs";
import { settingsError } from "../shell/error-texts";
import type { PopupMenuEntry } from "../shell/popup-menu";
import { childPath, type FolderRef, parentPath, type TreeListings } from "../shell/tree-listings";
import type { TreeRow } from "../shell/tree-rows";
import type { TreeView } from "../shell/tree-view";
import { userText } from "../shell/user-text";

export interface EntryHooks {
  openFile(rootId: string, relativePath: string, name: string): unknown;
  /** Asks for a name in a dialog; the error says what was wrong with the last one. */
  askFileName(title: string, initial: string, error?: string): Promise<string | null>;
  onTreeChanged(): void;
  /** What was done here to a file or folder: the watch on the disk tells only the other windows. */
  onEntryChanged(change: FilesystemChange): void;
  onManageScope(): void;
  /** `onFindInFolder` and `onSendToChat` are missing while the panel that they lead to is. */
  onFindInFolder?: ((relativePath: string, directory: boolean) => void) | undefined;
  onSendToChat?: ((file: ProjectFileRef) => void) | undefined;
}

interface Context {
  hooks: EntryHooks;
  listings: TreeListings;
  tree: TreeView;
  /** Opens a folder in the tree and lists it anew. */
  open(folder: FolderRef): Promise<void>;
}

/** What can be done with a file or folder of a project. */
export function createEntryActions({ hooks, listings, tree, open }: Context) {
  async function create(folder: FolderRef, directory: boolean) {
    const { rootId, relativePath: parentRelativePath } = folder;
    // The file is created inside the asking, so a refused name leads back to the dialog.
    const name = await askAccepted(directory ? "New Folder" : "New File", "", (name) =>
      vantor.files.create({ rootId, parentRelativePath, name, directory }),
    );
    if (name === undefined) return;
    // Chosen before the folder is listed anew, so that the new entry is the selected one when its
    // row appears.
    tree.select({ rootId, relativePath: childPath(parentRelativePath, name) });
    await showChange(folder);
  }

  async function rename({ rootId, relativePath, name }: TreeRow) {
    const newName = await askAccepted("Rename", name, async (newName) => {
      // An unchanged name ends the matter like giving up: no question, no call and no repaint.
      if (newName === name) return false;
      if (!(await askConfirm(`Rename ${name} to ${newName}?`, "Rename"))) return false;
      // Returns nothing, which `askAccepted` takes as success; only `false` means that the user
      // gave up.
      await vantor.files.rename({ rootId, relativePath, newName });
    });
    if (newName === undefined) return;
    const folder = { rootId, relativePath: parentPath(relativePath) };
    const newPath = childPath(folder.relativePath, newName);
    // Told only once the disk has changed. A rename in "src" from "a.ts" to "b.ts" carries
    // "src/b.ts" as the path and "src/a.ts" as the previous one.
    hooks.onEntryChanged({
      rootId,
      kind: "rename",
      relativePath: newPath,
      relativePathPrevious: relativePath,
    });
    // Moves what is known under the old path before the parent folder is read again.
    await listings.rename(rootId, relativePath, newPath);
    tree.select({ rootId, relativePath: newPath });
    await showChange(folder);
  }

  async function trash(row: TreeRow) {
    const { rootId, relativePath, name } = row;
    if (!(await askConfirm(`Move ${name} to the Trash?`, "Move to Trash", "danger"))) return;
    await vantor.files.trash({ rootId, relativePath });
    hooks.onEntryChanged({ rootId, kind: "remove", relativePath });
    // What was listed below the path goes as well, so a later entry of the same name doesn't start
    // with old contents.
    listings.forget(rootId, relativePath);
    // The trashed row is about to vanish, so the selection moves to what the tree finds beside it.
    tree.select(tree.beside(row));
    await showChange({ rootId, relativePath: parentPath(relativePath) });
  }

  // The common end of each change. The folder is opened if it was closed, so the result can be
  // seen.
  async function showChange(folder: FolderRef) {
    hooks.onTreeChanged();
    await open(folder);
    tree.reclaimFocus();
  }

  /**
   * Asks until the name is accepted. Answers nothing when the user gives up or `submit` answers
   * false. What only a long text can tell is left to the panel's error line.
   */
  async function askAccepted(
    title: string,
    initial: string,
    submit: (name: string) => Promise<unknown>,
  ): Promise<string | undefined> {
    // Both change with each round: a refused name is offered again together with the reason.
    let [proposed, problem]: [string, string | undefined] = [initial, undefined];
    for (;;) {
      const name = await hooks.askFileName(title, proposed, problem);
      // Null and an empty name both count as giving up.
      if (!name) return undefined;
      try {
        return (await submit(name)) === false ? undefined : name;
      } catch (failure) {
        problem = settingsError(userText(failure), "");
        // Without a short text there is nothing to show in the dialog, so the asking ends and the
        // failure goes on to the caller.
        if (problem === "") throw failure;
        proposed = name;
      }
    }
  }

  function menu(row: TreeRow): PopupMenuEntry[] {
    const { rootId, relativePath, name } = row;
    const entry = { rootId, relativePath };
    const isFolder = row.kind === "folder";
    // New entries go into a folder that was clicked, but beside a file: for "src/a.ts" the target
    // is "src".
    const folder = isFolder ? entry : { rootId, relativePath: parentPath(relativePath) };
    const { files } = vantor;
    // Read each time the menu is built, so a panel that came or went since counts from the next
    // opening.
    const { onFindInFolder, onSendToChat } = hooks;
    return [
      { label: "Manage Scope", run: hooks.onManageScope },
      "separator",
      isFolder
        ? { label: "Open Folder", run: () => open(entry) }
        : { label: "Open", run: () => hooks.openFile(rootId, relativePath, name) },
      ...(onSendToChat && !isFolder
        ? [{ label: "Send to Chat", run: () => onSendToChat(entry) }]
        : []),
      {
        label: "Find in Folder",
        enabled: onFindInFolder !== undefined,
        // The entry stays in the menu but disabled while the panel is missing, so the call has to
        // allow for that.
        run: () => onFindInFolder?.(relativePath, isFolder),
      },
      "separator",
      { label: "New File…", run: () => create(folder, false) },
      { label: "New Folder…", run: () => create(folder, true) },
      { label: "Rename…", run: () => rename(row) },
      { label: isFolder ? "Copy Path" : "Copy Path to File", run: () => files.copyPath(entry) },
      { label: "Reveal in Explorer", run: () => files.reveal(entry) },
      { label: "Open in Browser", run: () => files.openInBrowser(entry) },
      "separator",
      { label: "Delete…", run: () => trash(row) },
    ];
  }

  return { menu, rename, trash };
}

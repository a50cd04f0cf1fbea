import type { FilesystemChange } from "../../common/filesystem-events";
import { type FolderRef, parentPath, type TreeListings } from "../shell/tree-listings";

/** The open folders that may look different after these changes. */
export function changedFolders(
  changes: readonly FilesystemChange[],
  listings: TreeListings,
): FolderRef[] {
  const folders = new Map<string, FolderRef>();
  const add = (folder: FolderRef) =>
    folders.set(`${folder.rootId}\n${folder.relativePath}`, folder);
  for (const { rootId, kind, relativePath } of changes) {
    if (kind === "rename" && relativePath === "") {
      // Another folder has taken the project's place: nothing in it need be as it was.
      for (const folder of listings.openFolders()) if (folder.rootId === rootId) add(folder);
      continue;
    }
    // A change within a file can't move anything further up.
    const paths = kind === "change" ? [parentPath(relativePath), ""] : pathAndAbove(relativePath);
    for (const path of paths) {
      if (listings.isOpen(rootId, path)) add({ rootId, relativePath: path });
    }
  }
  return [...folders.values()];
}

function pathAndAbove(relativePath: string): string[] {
  return relativePath === "" ? [""] : [relativePath, ...pathAndAbove(parentPath(relativePath))];
}

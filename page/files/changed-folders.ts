import type { FilesystemChange } from "../../common/filesystem-events";
import { type FolderRef, parentPath, type TreeListings } from "../shell/tree-listings";

/** The open folders that may look different after these changes. */
export function changedFolders(
  changes: readonly FilesystemChange[],
  listings: TreeListings,
): FolderRef[] {
  const folders = new Map<string, FolderRef>();
  for (const { rootId, kind, relativePath } of changes) {
    // A change within a file can't move anything further up.
    const paths = kind === "change" ? [parentPath(relativePath), ""] : pathAndAbove(relativePath);
    for (const path of paths) {
      if (listings.isOpen(rootId, path)) {
        folders.set(`${rootId}\n${path}`, { rootId, relativePath: path });
      }
    }
  }
  return [...folders.values()];
}

function pathAndAbove(relativePath: string): string[] {
  return relativePath === "" ? [""] : [relativePath, ...pathAndAbove(parentPath(relativePath))];
}

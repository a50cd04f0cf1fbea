import { childPath, type TreeListings } from "./tree-listings";

export interface TreeRow {
  kind: "root" | "folder" | "file" | "note";
  rootId: string;
  relativePath: string;
  /** The text of a note. */
  name: string;
  /** 0 for a root. */
  depth: number;
  open: boolean;
  /** Its place among its siblings, from 1, for those who can't see it. */
  position: number;
  siblings: number;
}

interface TreeRoot {
  id: string;
  name: string;
  /** Said under the open root in place of its entries. */
  note?: string;
}

/** The rows of a tree from top to bottom, closed folders without their content. */
export function treeRows(roots: readonly TreeRoot[], listings: TreeListings): TreeRow[] {
  const rows: TreeRow[] = [];

  function addEntries(rootId: string, folder: string, depth: number) {
    const entries = listings.get(rootId, folder) ?? [];
    for (const [index, { name, directory }] of entries.entries()) {
      const relativePath = childPath(folder, name);
      const open = directory && listings.isOpen(rootId, relativePath);
      const place = { position: index + 1, siblings: entries.length };
      const kind = directory ? "folder" : "file";
      rows.push({ kind, rootId, relativePath, name, depth, open, ...place });
      if (open) addEntries(rootId, relativePath, depth + 1);
    }
  }

  for (const [index, { id, name, note }] of roots.entries()) {
    const open = listings.isOpen(id, "");
    const place = { position: index + 1, siblings: roots.length };
    rows.push({ kind: "root", rootId: id, relativePath: "", name, depth: 0, open, ...place });
    if (!open) continue;
    if (note === undefined) addEntries(id, "", 1);
    else
      rows.push({
        ...place,
        kind: "note",
        rootId: id,
        relativePath: "",
        name: note,
        depth: 1,
        open,
      });
  }
  return rows;
}

/** The rows whose name holds the text, and the folders that lead to them. */
export function filterRows(rows: readonly TreeRow[], text: string): readonly TreeRow[] {
  const query = text.trim().toLowerCase();
  if (query === "") return rows;
  const kept: TreeRow[] = [];
  // From below: whatever is less deep than the last kept row leads to it.
  let keptDepth = 0;
  let note: TreeRow | undefined;
  for (let index = rows.length - 1; index >= 0; index -= 1) {
    const row = rows[index] as TreeRow;
    if (row.kind === "note") {
      note = row;
    } else if (row.depth < keptDepth || row.name.toLowerCase().includes(query)) {
      if (note) kept.push(note);
      kept.push(row);
      keptDepth = row.depth;
      note = undefined;
    } else if (row.kind === "root") {
      note = undefined;
    }
  }
  return kept.reverse();
}

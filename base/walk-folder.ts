import type { Dirent } from "node:fs";
import { readdir, realpath, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { silentFoldersBelow } from "./folder-probe";

export interface WalkedEntry {
  path: string;
  /** Below the root, with forward slashes; empty for the root itself. */
  relativePath: string;
  name: string;
  /** Of the folder that it lies in; the root's is 0. */
  depth: number;
}

export interface WalkOptions {
  /** Folders that are deeper than this are not entered. */
  maxDepth?: number;
  /** False leaves a folder out. */
  enters(folder: WalkedEntry): boolean;
  /** False ends the walk. */
  visit(file: WalkedEntry): unknown;
  /** For every entry, whatever it is, before anything else. False ends the walk. */
  onEntry?(): boolean;
  /** As the disk lists them when left out. */
  sort?(one: string, other: string): number;
  /** A folder's files first, then its folders from the last to the first. */
  foldersLast?: boolean;
  /** Links are passed over unless this lets their real path through. */
  follows?(realPath: string): boolean;
}

/**
 * Shows every file below a folder to `visit`. Folders that can't be read are passed over, and so are
 * disks that don't answer. The answer is false when the walk was ended early.
 */
export async function walkFolder(root: string, options: WalkOptions): Promise<boolean> {
  const { maxDepth = Number.POSITIVE_INFINITY, foldersLast = false } = options;
  const { enters, visit, onEntry = () => true, sort, follows } = options;
  const silentFolders = await silentFoldersBelow(root);

  async function walk(folder: WalkedEntry, depth: number): Promise<boolean> {
    if (depth > maxDepth || silentFolders.has(folder.path)) return true;
    const entries = await readdir(folder.path, { withFileTypes: true }).catch(() => []);
    if (sort) entries.sort((one, other) => sort(one.name, other.name));
    const later: WalkedEntry[] = [];
    for (const entry of entries) {
      if (!onEntry()) return false;
      const found = await examine(entry, folder, depth);
      if (found?.kind === "file") {
        if ((await visit(found.entry)) === false) return false;
      } else if (found?.kind === "folder" && enters(found.entry)) {
        if (foldersLast) later.push(found.entry);
        else if (!(await walk(found.entry, depth + 1))) return false;
      }
    }
    for (const next of later.reverse()) if (!(await walk(next, depth + 1))) return false;
    return true;
  }

  async function examine(entry: Dirent, folder: WalkedEntry, depth: number) {
    const { name } = entry;
    const relativePath = folder.relativePath === "" ? name : `${folder.relativePath}/${name}`;
    const found = { path: join(folder.path, name), relativePath, name, depth };
    if (!entry.isSymbolicLink()) return { kind: kindOf(entry), entry: found };
    if (!follows) return undefined;
    const path = await realpath(found.path).catch(() => undefined);
    if (path === undefined || !follows(path)) return undefined;
    const target = await stat(path).catch(() => undefined);
    return target && { kind: kindOf(target), entry: { ...found, path } };
  }

  return walk({ path: root, relativePath: "", name: basename(root), depth: 0 }, 0);
}

function kindOf(entry: Pick<Dirent, "isFile" | "isDirectory">) {
  if (entry.isDirectory()) return "folder";
  return entry.isFile() ? "file" : "other";
}

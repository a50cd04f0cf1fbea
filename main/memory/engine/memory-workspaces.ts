import { access } from "node:fs/promises";
import { basename, dirname, isAbsolute, join } from "node:path";
import { vantorRootFor } from "../../agent/documents/vantor-folder";

/** A folder whose documents the engine keeps an index of. */
export interface MemoryWorkspace {
  root: string;
  /** The engine may index it, and move its documents into the index and back. */
  readWrite: boolean;
}

const DOCUMENT_FOLDERS = [".vantor", ".md", ".cursor"];

/** The engine looks for these folders by itself, below the folder that it is given. */
function workspaceRootOf(folder: string): string {
  return DOCUMENT_FOLDERS.includes(basename(folder).toLowerCase()) ? dirname(folder) : folder;
}

/** Nothing for a folder that the engine has never indexed. */
export async function indexedRoot(folder: string): Promise<string | undefined> {
  try {
    await access(join(folder, ".md", "workspace_index.sqlite"));
    return workspaceRootOf(folder);
  } catch {
    return undefined;
  }
}

interface WorkspaceInput {
  userDataRoot: string;
  /** The shared documents, wherever the user keeps them. */
  sharedRoot: string;
  memoryRoots: readonly string[];
}

/** All that the user has opened. */
export function memoryWorkspaces(input: WorkspaceInput): MemoryWorkspace[] {
  const { userDataRoot, sharedRoot, memoryRoots } = input;
  const roots = memoryRoots.map((folder) =>
    // The index of the shared documents stays with Vantor's own data.
    folder === sharedRoot ? userDataRoot : workspaceRootOf(folder),
  );
  return [...new Set(roots)].map((root) => ({ root, readWrite: true }));
}

/** Where a document lies that the engine names by a path in one of its workspaces. */
export type DocumentPlaces = (workspaceRoot: string, path: string) => string;

/**
 * The engine names the shared documents by where Vantor expects them. The user may keep them
 * elsewhere: no other link counts.
 */
export function documentPlaces(userDataRoot: string): DocumentPlaces {
  const expected = join(userDataRoot, ".vantor", "/");
  return (workspaceRoot, path) => {
    const place = isAbsolute(path) ? path : join(workspaceRoot, path);
    return place.startsWith(expected)
      ? join(vantorRootFor(userDataRoot), place.slice(expected.length))
      : place;
  };
}

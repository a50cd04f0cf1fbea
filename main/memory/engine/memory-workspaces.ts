import { basename, dirname } from "node:path";

/** A folder whose documents the engine keeps an index of. */
export interface MemoryWorkspace {
  root: string;
  /** The engine may index it, and move its documents into the index and back. */
  readWrite: boolean;
}

const DOCUMENT_FOLDERS = [".vantor", ".md", ".cursor"];

/** The engine looks for these folders by itself, below the folder that it is given. */
export function workspaceRootOf(folder: string): string {
  return DOCUMENT_FOLDERS.includes(basename(folder).toLowerCase()) ? dirname(folder) : folder;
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

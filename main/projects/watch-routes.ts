import { sep } from "node:path";
import type { FilesystemChange } from "../../common/filesystem-events";

export interface GrantedFolder {
  id: string;
  path: string;
}

export interface GrantedFolders {
  projects: readonly GrantedFolder[];
  knowledge: readonly GrantedFolder[];
}

/** An entry that changed, under its absolute path. */
export interface EntryChange {
  path: string;
  kind: FilesystemChange["kind"];
  /** Where it was before, when that is known. */
  previousPath?: string;
}

/** Each tree is watched once, from the outermost folder, however many granted ones lie inside. */
export function outermostFolders({ projects, knowledge }: GrantedFolders): string[] {
  const paths = [...new Set([...projects, ...knowledge].map(({ path }) => path))];
  return paths.filter((path) =>
    paths.every((other) => other === path || pathBelow(other, path) === undefined),
  );
}

/** Tells every project about the changes inside it, in its own terms. */
export function changesInProjects(
  changes: readonly EntryChange[],
  projects: readonly GrantedFolder[],
): FilesystemChange[] {
  return changes.flatMap(({ path, kind, previousPath }) =>
    projects.flatMap(({ id, path: folder }) => {
      const relativePath = pathBelow(folder, path);
      if (relativePath === undefined) return [];
      const change = { rootId: id, kind, relativePath };
      const before = previousPath === undefined ? undefined : pathBelow(folder, previousPath);
      return [before === undefined ? change : { ...change, relativePathPrevious: before }];
    }),
  );
}

/** The ids of the folders in which something changed. */
export function changedFolderIds(
  changes: readonly EntryChange[],
  folders: readonly GrantedFolder[],
): string[] {
  return folders
    .filter((folder) => changes.some(({ path }) => pathBelow(folder.path, path) !== undefined))
    .map(({ id }) => id);
}

/** A slash path; empty for the folder itself. Plain text work, since bursts bring many thousands. */
function pathBelow(folder: string, path: string): string | undefined {
  if (path === folder) return "";
  const prefix = folder.endsWith(sep) ? folder : folder + sep;
  if (!path.startsWith(prefix)) return undefined;
  const rest = path.slice(prefix.length);
  return sep === "/" ? rest : rest.replaceAll(sep, "/");
}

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
}

/** Each tree is watched once, from the outermost folder, however many granted ones lie inside. */
export function outermostFolders({ projects, knowledge }: GrantedFolders): string[] {
  const paths = [...new Set([...projects, ...knowledge].map(({ path }) => path))];
  return paths.filter((path) =>
    paths.every((other) => other === path || pathBelow(other, path) === undefined),
  );
}

/** Tells every project about the changes inside it, in its own terms, and names the knowledge. */
export function routeFilesystemChanges(
  changes: readonly EntryChange[],
  { projects, knowledge }: GrantedFolders,
): { changes: FilesystemChange[]; sourceIds: string[] } {
  return {
    changes: changes.flatMap(({ path, kind }) =>
      projects.flatMap(({ id, path: folder }) => {
        const relativePath = pathBelow(folder, path);
        return relativePath === undefined ? [] : [{ rootId: id, kind, relativePath }];
      }),
    ),
    sourceIds: knowledge
      .filter((source) => changes.some(({ path }) => pathBelow(source.path, path) !== undefined))
      .map(({ id }) => id),
  };
}

/** A slash path; empty for the folder itself. Plain text work, since bursts bring many thousands. */
function pathBelow(folder: string, path: string): string | undefined {
  if (path === folder) return "";
  const prefix = folder.endsWith(sep) ? folder : folder + sep;
  if (!path.startsWith(prefix)) return undefined;
  const rest = path.slice(prefix.length);
  return sep === "/" ? rest : rest.replaceAll(sep, "/");
}

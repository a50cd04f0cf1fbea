import { realpath, stat } from "node:fs/promises";
import { basename } from "node:path";
import { createFolderProbe } from "./folder-probe";
import { HOST_PATH_STYLE, isInsideRoot } from "./path-containment";

/** Nothing for a path that leads to no folder and no file, or to a disk that doesn't answer. */
const realRoot = createFolderProbe(async (path) => {
  const real = await realpath(path);
  const stats = await stat(real);
  return stats.isDirectory() || stats.isFile() ? real : undefined;
});

/** The real paths of those that exist, each once. A root can be a single file. */
export async function canonicalizeRoots(roots: readonly string[]): Promise<string[]> {
  const found: string[] = [];
  for (const root of roots.filter(Boolean)) {
    const real = await realRoot(root).catch(() => undefined);
    if (real !== undefined && !found.some((other) => isSamePlace(real, other))) found.push(real);
  }
  return found;
}

function isSamePlace(one: string, other: string): boolean {
  return isInsideRoot(one, other, HOST_PATH_STYLE) && isInsideRoot(other, one, HOST_PATH_STYLE);
}

export function isInsideAny(roots: readonly string[], path: string): boolean {
  return roots.some((root) => isInsideRoot(root, path, HOST_PATH_STYLE));
}

/**
 * The roots that a tool's `scope` names, by whole path or its last piece; all without a scope. A folder
 * from which files are named stands for the roots within it.
 */
export function selectRoots(
  roots: readonly string[],
  scope: unknown,
  namedFrom: readonly string[] = [],
): string[] {
  if (typeof scope !== "string" || scope.trim() === "") return [...roots];
  const named = rootsNamed(roots, scope);
  const folders = rootsNamed(namedFrom, scope);
  return roots.filter((root) => named.includes(root) || isInsideAny(folders, root));
}

export function rootsNamed(roots: readonly string[], name: string): string[] {
  const key = comparable(name.trim());
  return roots.filter((root) => comparable(root) === key || basename(root).toLowerCase() === key);
}

function comparable(path: string): string {
  return path.toLowerCase().replaceAll("\\", "/");
}

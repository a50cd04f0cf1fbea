import { access } from "node:fs/promises";
import { relative, sep } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { HOST_PATH_STYLE, isInsideRoot, lexicalInside } from "../../base/path-containment";
import type { ProjectFileRef } from "../../common/projects";
import { realFolder, resolveInside } from "../projects/root-jail";

/** A registered project as language servers see it. */
export interface LanguageRoot {
  id: string;
  /** The real path. */
  path: string;
}

/** In the order of their paths, without those whose folder can't be reached. */
export async function reachableRoots(
  projects: readonly LanguageRoot[],
): Promise<readonly LanguageRoot[]> {
  const roots = await Promise.all(
    projects.map(({ id, path }) =>
      realFolder(path).then(
        (real) => [{ id, path: real }],
        () => [],
      ),
    ),
  );
  return roots.flat().sort((one, other) => (one.path < other.path ? -1 : 1));
}

/** The address under which servers know a document; nothing for one of another project. */
export function documentUri(
  roots: readonly LanguageRoot[],
  { rootId, relativePath }: ProjectFileRef,
): string | undefined {
  const root = roots.find(({ id }) => id === rootId);
  if (!root) return undefined;
  try {
    return pathToFileURL(lexicalInside(root.path, relativePath, HOST_PATH_STYLE)).href;
  } catch {
    return undefined;
  }
}

/** The file that a server speaks of. It has to exist, and to lie in a project with links followed. */
export async function locateUri(
  roots: readonly LanguageRoot[],
  uri: unknown,
): Promise<ProjectFileRef | undefined> {
  if (typeof uri !== "string" || !uri.startsWith("file:")) return undefined;
  try {
    const path = fileURLToPath(uri);
    const root = roots.find((each) => isInsideRoot(each.path, path, HOST_PATH_STYLE));
    const relativePath = root && relative(root.path, path).split(sep).join("/");
    if (!root || !relativePath) return undefined;
    await access(await resolveInside(root.path, relativePath));
    return { rootId: root.id, relativePath };
  } catch {
    return undefined;
  }
}

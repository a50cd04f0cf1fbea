import { lstat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { vantorRootFor } from "../../agent/documents/vantor-folder";
import { existingFolder } from "../../projects/root-jail";

interface RememberedFolders {
  userDataRoot: string;
  projectRoots: readonly string[];
  knowledgePaths: readonly string[];
}

/**
 * The folders that hold handoffs, plans and blueprints, by their real paths: the shared one, the
 * user's knowledge folders, and for each project its own and the one beside it. Only the shared
 * folder may be a link: the user may keep it elsewhere.
 */
export async function syncRoots(folders: RememberedFolders): Promise<string[]> {
  const { userDataRoot, projectRoots, knowledgePaths } = folders;
  const ofProjects = projectRoots.flatMap((root) => [
    join(root, ".vantor"),
    join(dirname(root), ".md"),
  ]);
  const found = await Promise.all([
    existingFolder(vantorRootFor(userDataRoot)),
    ...[...knowledgePaths, ...ofProjects].map(ownFolder),
  ]);
  return [...new Set(found.filter((root) => root !== undefined))];
}

/** The real path of a folder that is no link; nothing for anything else. */
export async function ownFolder(path: string): Promise<string | undefined> {
  // First of all, since it waits for no disk that is dead.
  const folder = await existingFolder(path);
  if (folder === undefined) return undefined;
  const stats = await lstat(path).catch(() => undefined);
  return stats?.isDirectory() ? folder : undefined;
}

import { lstat, realpath } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import { containsAbsolutePath } from "../../base/path-containment";
import { FILE_GRANT_RELATIVE_PATH } from "../../common/documents";
import type { ProjectFileRef } from "../../common/projects";
import type { FileGrantStore } from "./file-grants";
import type { ProjectRoots } from "./project-roots";
import { isInside, isMissing, realFolder } from "./root-jail";

/** What the page calls a file that the user picked in a dialog. */
interface FileIdentity extends ProjectFileRef {
  name: string;
}

export interface SaveTarget {
  identity: FileIdentity;
  path: string;
  exists: boolean;
}

export type FileIdentities = ReturnType<typeof createFileIdentities>;

/** A picked file belongs to the first project that holds it; any other gets a grant of its own. */
export function createFileIdentities(
  { loadProjects }: Pick<ProjectRoots, "loadProjects">,
  grants: FileGrantStore,
) {
  async function identityOf(path: string): Promise<FileIdentity> {
    const name = basename(path);
    for (const root of await loadProjects()) {
      const folder = await realFolder(root.path).catch(() => undefined);
      if (folder === undefined || !isInside(folder, path)) continue;
      const relativePath = relative(folder, path).split(sep).join("/");
      // No request could carry such a path back to its project.
      if (relativePath.includes("..") || containsAbsolutePath(relativePath)) continue;
      return { rootId: root.id, relativePath, name };
    }
    return { rootId: grants.issue(path), relativePath: FILE_GRANT_RELATIVE_PATH, name };
  }

  async function identifyFile(pickedPath: string): Promise<FileIdentity> {
    const path = await realpath(pickedPath).catch(reject);
    if (!(await lstat(path).catch(reject)).isFile()) reject();
    return identityOf(path);
  }

  /** The file may be missing still, its folder may not. */
  async function identifySaveTarget(pickedPath: string): Promise<SaveTarget> {
    const folder = await realpath(dirname(pickedPath)).catch(reject);
    const path = join(folder, basename(pickedPath));
    const stats = await lstat(path).catch((error) => (isMissing(error) ? undefined : reject()));
    if (stats && !stats.isFile()) reject();
    return { identity: await identityOf(path), path, exists: stats !== undefined };
  }

  return { identifyFile, identifySaveTarget };
}

function reject(): never {
  throw new Error("Rejected path");
}

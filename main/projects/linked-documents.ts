import { join } from "node:path";
import type { ProjectFileRef } from "../../common/projects";
import type { EntryChange, GrantedFolder } from "./watch-routes";

/**
 * Watchers tell of files where they really lie. Whoever has opened one through a link knows it by
 * another path, and would go on showing its old text.
 */
export async function changesThroughLinks(
  changes: readonly EntryChange[],
  documents: readonly ProjectFileRef[],
  projects: readonly GrantedFolder[],
  resolveProjectPath: (document: ProjectFileRef) => Promise<string>,
): Promise<EntryChange[]> {
  const changed = new Map(changes.map(({ path, kind }) => [path, kind]));
  const linked = documents.map(async (document) => {
    const project = projects.find(({ id }) => id === document.rootId);
    if (!project) return [];
    const path = join(project.path, document.relativePath);
    const kind = changed.get(await resolveProjectPath(document).catch(() => path));
    return kind === undefined || changed.has(path) ? [] : [{ path, kind }];
  });
  return (await Promise.all(linked)).flat();
}

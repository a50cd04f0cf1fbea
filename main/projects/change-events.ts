import { FS_CHANGED_CHANNEL, KNOWLEDGE_CHANGED_CHANNEL } from "../../bridge/channels";
import { type FilesystemRootSignal, MAX_CHANGED_SOURCES } from "../../common/filesystem-events";
import type { Desktop, DesktopWindow } from "../../desktop/desktop";
import type { BatchedChange } from "./change-batch";
import { changedFolderIds, changesInProjects, type GrantedFolders } from "./watch-routes";

/**
 * Each window hears of what changed, but for what its own page did to a project: that is in its file
 * tree already. Another project or a knowledge folder may hold the same entry, and is shown in
 * another place. Settles when the windows have taken it.
 */
export async function announceChanges(
  { windows }: Pick<Desktop, "windows">,
  batch: readonly BatchedChange[],
  { projects, knowledge }: GrantedFolders,
): Promise<void> {
  const sourceIds = changedFolderIds(batch, knowledge);
  const taken = windows().map(async (window) => {
    const changes = batch.flatMap((change) => {
      const shownIn = change.madeBy?.pageId === window.pageId ? change.madeBy.rootId : undefined;
      return changesInProjects([change], projects).filter(({ rootId }) => rootId !== shownIn);
    });
    sendKnowledge(window, sourceIds);
    if (changes.length > 0) await window.send(FS_CHANGED_CHANNEL, { changes });
  });
  await Promise.all(taken);
}

export function announceRoot(
  { windows }: Pick<Desktop, "windows">,
  path: string,
  kind: FilesystemRootSignal["kind"],
  { projects, knowledge }: GrantedFolders,
): void {
  const idsAt = (folders: GrantedFolders["projects"]) =>
    folders.filter((folder) => folder.path === path).map(({ id }) => id);
  for (const window of windows()) {
    for (const rootId of idsAt(projects)) {
      window.send(FS_CHANGED_CHANNEL, { root: { rootId, kind } });
    }
    sendKnowledge(window, idsAt(knowledge));
  }
}

function sendKnowledge(window: DesktopWindow, sourceIds: string[]) {
  for (let at = 0; at < sourceIds.length; at += MAX_CHANGED_SOURCES) {
    const some = sourceIds.slice(at, at + MAX_CHANGED_SOURCES);
    window.send(KNOWLEDGE_CHANGED_CHANNEL, { sourceIds: some });
  }
}

import type { OpenedDocument } from "../../common/documents";
import type { KnowledgeFileRef, KnowledgeOpenResult } from "../../common/knowledge";

export interface OpenedFilesHooks {
  hasOpenFile(rootId: string, relativePath: string): boolean;
  /** Without a document the file is gone or out of reach. */
  refreshOpenFile(rootId: string, relativePath: string, document: OpenedDocument | undefined): void;
}

/** Keeps the knowledge files that the editor shows in step with the disk. */
export function createOpenedFiles({ hasOpenFile, refreshOpenFile }: OpenedFilesHooks) {
  /** By the name that the editor knows a file by. */
  const opened = new Map<string, { source: KnowledgeFileRef; shown: KnowledgeOpenResult }>();

  async function refresh(folderIds: readonly string[]) {
    const affected = [...opened].filter(([, { source }]) => folderIds.includes(source.id));
    await Promise.all(
      affected.map(async ([key, { source, shown }]) => {
        const { rootId, relativePath } = shown;
        if (!hasOpenFile(rootId, relativePath)) {
          opened.delete(key);
          return;
        }
        const result = await vantor.knowledge.open(source).catch(() => undefined);
        refreshOpenFile(rootId, relativePath, result?.document);
      }),
    );
  }

  return {
    refresh,
    add(source: KnowledgeFileRef, shown: KnowledgeOpenResult) {
      opened.set(`${shown.rootId}\n${shown.relativePath}`, { source, shown });
    },
    /** The folder is no longer Vantor's. */
    close(folderId: string) {
      for (const [key, { source, shown }] of opened) {
        if (source.id !== folderId) continue;
        refreshOpenFile(shown.rootId, shown.relativePath, undefined);
        opened.delete(key);
      }
    },
  };
}

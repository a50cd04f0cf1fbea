import type { ReadyServices, Services } from "../services";
import { syncRoots } from "./memory-roots";

export interface MemoryDocumentServices {
  /** The folders that hold the documents of all projects. */
  memoryRoots(): Promise<string[]>;
}

export function createMemoryDocumentServices(
  { userDataRoot }: ReadyServices,
  later: () => Services,
): MemoryDocumentServices {
  async function memoryRoots() {
    const [projects, sources] = await Promise.all([
      later().projectRoots.loadProjects(),
      later().knowledgeFolders.loadKnowledgeSources(),
    ]);
    return syncRoots({
      userDataRoot,
      projectRoots: projects.map(({ path }) => path),
      knowledgePaths: sources.map(({ path }) => path),
    });
  }

  return { memoryRoots };
}

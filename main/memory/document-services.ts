/*
 * Ties the memory roots, the scan, browsing and the reading of bodies into one set of functions.
 * Browsing and reading share the same scanMemoryDocuments, which works out the roots anew for each
 * scan. Other services are looked up through later() inside the functions, not captured when the
 * set is built.
 */
import type { ReadyServices, Services } from "../services";
import { createDocumentBodies } from "./document-body";
import { createMemoryDocumentScan, type ScannedMemoryDocument } from "./document-scan";
import { createMemoryBrowse } from "./memory-browse";
import { syncRoots } from "./memory-roots";

export interface MemoryDocumentServices {
  /** The folders that hold the documents of all projects. */
  memoryRoots(): Promise<string[]>;
  /** The hand-offs, plans and blueprints that lie there. */
  scanMemoryDocuments(): Promise<ScannedMemoryDocument[]>;
  browseActiveMemory: ReturnType<typeof createMemoryBrowse>;
  /** The text of a document that was listed; null when there is none. */
  readMemoryBody: ReturnType<typeof createDocumentBodies>;
}

export function createMemoryDocumentServices(
  { userDataRoot }: ReadyServices,
  later: () => Services,
): MemoryDocumentServices {
  // When either list fails to load, the whole call fails, and a scan that waits for it fails too.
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

  // Made once and kept, since it remembers what files said of themselves. A new one for each call
  // would read them all again.
  const scan = createMemoryDocumentScan();
  const scanMemoryDocuments = async () => scan(await memoryRoots());

  // Being async, it reports a missing engine as a rejected promise, not as a throw at the call.
  async function localMemory() {
    const { localMemory } = later();
    if (!localMemory) throw new Error("Local Memory unavailable");
    return localMemory();
  }

  return {
    memoryRoots,
    scanMemoryDocuments,
    browseActiveMemory: createMemoryBrowse({
      focusedProject: () => later().activeProjectRoot(),
      scanMemoryDocuments,
      localMemory,
      hostedMemory: async () => undefined,
      logicalProjectId: (rootId) => later().projectRoots.logicalProjectIdForGrant(rootId),
    }),
    readMemoryBody: createDocumentBodies({ scanMemoryDocuments, localMemory }),
  };
}

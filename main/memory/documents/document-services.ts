/*
 * Builds the services for memory documents and wires them to each other. The folders found by
 * `memoryRoots` feed the scan, and the scan feeds both the browse and the reader of document
 * texts, which also draw on the engine's index. Calls to `later()` sit inside functions, so other
 * services are looked up when they are needed and not while this object is put together.
 */
import { vantorRootFor } from "../../agent/documents/vantor-folder";
import type { ReadyServices, Services } from "../../services";
import { documentPlaces, indexedRoot } from "../engine/memory-workspaces";
import { createDocumentBodies } from "./document-body";
import { createMemoryDocumentScan, type ScannedMemoryDocument } from "./document-scan";
import { createMemoryGraphSession, type MemoryGraphSessions } from "./graph-session";
import { createMemoryBrowse } from "./memory-browse";
import { syncRoots } from "./memory-roots";
import { loadIndexedMemorySources } from "./memory-sources";

interface MemoryRootsOptions {
  /** Without the knowledge folders that agents may not see. */
  forAgents?: boolean;
}

export interface MemoryDocumentServices {
  /** The folders that hold the documents of all projects. */
  memoryRoots(options?: MemoryRootsOptions): Promise<string[]>;
  /** The handoffs, plans and blueprints that lie there. */
  scanMemoryDocuments(options?: MemoryRootsOptions): Promise<ScannedMemoryDocument[]>;
  browseActiveMemory: ReturnType<typeof createMemoryBrowse>;
  /** The text of a document that was listed; null when there is none. */
  readMemoryBody: ReturnType<typeof createDocumentBodies>;
  memoryGraphSession: MemoryGraphSessions;
}

export function createMemoryDocumentServices(
  { userDataRoot }: ReadyServices,
  later: () => Services,
): MemoryDocumentServices {
  async function memoryRoots({ forAgents = false }: MemoryRootsOptions = {}) {
    const { projectRoots, knowledgeFolders } = later();
    // The two lists do not depend on each other, so they load side by side; if either load fails,
    // `syncRoots` is not called and the caller gets the error.
    const [projects, knowledgePaths] = await Promise.all([
      projectRoots.loadProjects(),
      forAgents
        ? knowledgeFolders.agentVisibleKnowledgePaths()
        : knowledgeFolders.loadKnowledgeSources().then((all) => all.map(({ path }) => path)),
    ]);
    return syncRoots({
      userDataRoot,
      projectRoots: projects.map(({ path }) => path),
      knowledgePaths,
    });
  }

  const scan = createMemoryDocumentScan(() => vantorRootFor(userDataRoot));
  /** Whoever asks while a scan is under way gets its answer. */
  const scanMemoryDocuments = (options: MemoryRootsOptions = {}) =>
    later().memoryLooks.share(
      options.forAgents ? "files for agents" : "files",
      async () => scan(await memoryRoots(options)),
      () => 0,
    );
  const localMemory = () => later().localMemory();

  // Fails when the local memory cannot be had. The browse has a case of its own for that, apart
  // from an index that holds nothing.
  const indexedSources = () =>
    later().memoryLooks.share("documents", async () =>
      loadIndexedMemorySources(await localMemory(), { placeOf: documentPlaces(userDataRoot) }),
    );

  // Undefined while the remote is not online, and no account is asked for then. The browse takes
  // that as an answer without candidates, not as a failure.
  async function hostedMemory() {
    const { remoteOnline } = await later().memorySurface.read();
    return remoteOnline ? later().requireAccount() : undefined;
  }

  return {
    memoryRoots,
    scanMemoryDocuments,
    browseActiveMemory: createMemoryBrowse({
      // Asked on each browse, so a change of focus takes effect with the next request.
      focusedProject: () => later().activeProjectRoot(),
      scanMemoryDocuments,
      indexedSources,
      hasIndex: async () => (await indexedRoot(userDataRoot)) !== undefined,
      hostedMemory,
      logicalProjectId: (rootId) => later().projectRoots.logicalProjectIdForGrant(rootId),
    }),
    readMemoryBody: createDocumentBodies({ scanMemoryDocuments, localMemory, indexedSources }),
    memoryGraphSession: createMemoryGraphSession(userDataRoot),
  };
}

/*
 * Builds the memory services around one shared engine bridge, and hooks memory into the agent
 * host. Whoever needs the engine goes through `engine`, which checks the setting before it starts
 * anything; `localMemory` then puts the current workspaces on top. Changes and lookups share
 * `memoryLooks`, which is forgotten after archiving. After a turn, `settle` archives resting
 * documents, and `archivable` decides which of them may go.
 */
import { join } from "node:path";
import { makePrivateFolder } from "../../../base/atomic-file";
import type { QuorleProbe } from "../../../common/memory-engine";
import { listFiles } from "../../agent/documents/app-tree-files";
import { vantorRootFor } from "../../agent/documents/vantor-folder";
import { resourcesFolder } from "../../core/build-facts";
import { trackedFiles } from "../../git/tracked-files";
import type { ReadyServices, Services } from "../../services";
import type { ToolExecutors } from "../../workspace-tools/memory-tool-host";
import { createQuorleBridge, type QuorleBridge } from "./engine-bridge";
import { discoverQuorleBridgeLaunch } from "./engine-discovery";
import { runProbe } from "./engine-page-probe";
import { createLocalMemory, type LocalMemory, type RestingDocuments } from "./local-memory";
import { createMemoryArchive, type MemoryArchive } from "./memory-archive";
import { createMemoryForPrompts } from "./memory-for-prompts";
import { createMemoryIndex, type MemoryIndex } from "./memory-index";
import { createMemorySurface, type MemorySurfaces } from "./memory-surface";
import { createMemoryTools } from "./memory-tools";
import { documentPlaces, type MemoryWorkspace, memoryWorkspaces } from "./memory-workspaces";
import { createRestoredDocuments } from "./restored-documents";
import { keepingArchivedTexts } from "./returned-files";
import { createSettle } from "./settle";
import { createSharedLooks, type SharedLooks } from "./shared-looks";

const MEMORY_OFF =
  "Vantor Memory is offline. Enable Memory in settings to start the local indexer.";

export interface MemoryEngineServices {
  /** Starts the engine when it must. Fails with why there is none. */
  localMemory(): Promise<LocalMemory>;
  /** What was asked of memory a moment ago. After a change it has to be forgotten. */
  memoryLooks: SharedLooks;
  memoryIndex: MemoryIndex;
  memoryArchive: MemoryArchive;
  memorySurface: MemorySurfaces;
  agentMemoryTool: ToolExecutors["memory"];
  /** Whether the engine's own page answers on this machine. */
  probeMemoryEngine(): Promise<QuorleProbe>;
  /** For good: a turn that ends later starts no engine. */
  stopMemoryEngine(): void;
}

/**
 * `later` gives the complete services, which needn't exist yet while this runs. So it is called
 * only inside functions that run afterwards, never directly in this body.
 */
export function createMemoryEngineServices(
  { agentHostParts, settings, statusStripSources, userDataRoot }: ReadyServices,
  later: () => Services,
): MemoryEngineServices {
  const account = () => later().requireAccount();
  const memoryLooks = createSharedLooks();
  const workFolder = join(userDataRoot, "memory-engine");
  const placeOf = documentPlaces(userDataRoot);
  const restored = createRestoredDocuments(userDataRoot);

  const bridge = createQuorleBridge({
    workFolder,
    // The folder is made before discovery is given its path. PATH is read anew on each discovery.
    async discover() {
      await makePrivateFolder(workFolder);
      const searchPath = process.env.PATH ?? "";
      return discoverQuorleBridgeLaunch({ resourcesFolder, searchPath, workFolder });
    },
  });

  // The setting is read on each call and before the start, so memory that is switched off starts
  // no engine from here. Both failures are thrown, so a caller that gets a bridge back needn't
  // check it.
  async function engine(): Promise<QuorleBridge> {
    if (!(await later().memoryFile.load()).enabled) throw new Error(MEMORY_OFF);
    const started = await bridge.ensureStarted();
    if (!started.ok) throw new Error(started.error);
    return bridge;
  }

  // One wrapper for both users of `memoryOver`, so requests from `localMemory` and from settling
  // go through the same handling of archived texts.
  const aroundRequest = keepingArchivedTexts(bridge, placeOf);
  const memoryOver = (started: QuorleBridge, workspaces: readonly MemoryWorkspace[]) =>
    createLocalMemory(started, workspaces, aroundRequest);

  // The engine comes first: with memory off, this fails before any roots are gathered. The roots
  // are asked for on each call, so a project added meanwhile is covered by the next one.
  async function localMemory(): Promise<LocalMemory> {
    const started = await engine();
    const workspaces = memoryWorkspaces({
      userDataRoot,
      sharedRoot: vantorRootFor(userDataRoot),
      memoryRoots: await later().memoryRoots(),
    });
    return memoryOver(started, workspaces);
  }

  // Uses `memorySurface`, which is set only further down, and would throw if called before that.
  // The memory file is read only for a user who is signed in.
  async function isRemoteOn(): Promise<boolean> {
    return (await memorySurface.isSignedIn()) && (await later().memoryFile.load()).enabled;
  }

  const memoryIndex = createMemoryIndex({
    userDataRoot,
    localMemory,
    lookAgain: bridge.lookAgain,
    looks: memoryLooks,
    isRemoteOn,
    hostedSync: () => later().hostedSync.run(),
  });

  const memorySurface = createMemorySurface({
    focusedProject: () => later().activeProjectRoot(),
    // The title bar asks for as long as there is a window. Only who looks at memory, or uses it, has
    // a missing engine searched for again.
    indexView: async () => (bridge.isMissing() ? { hasLocalData: false } : memoryIndex.view()),
    looks: memoryLooks,
    countDocuments: async () => (await later().scanMemoryDocuments()).length,
    account,
    accountName: async () => (await statusStripSources.accountName?.()) ?? null,
  });

  /** While the hosted memory is used, only the handoffs that it has already. */
  async function archivable(): Promise<RestingDocuments> {
    const isRemote = await isRemoteOn().catch(() => false);
    const synced = isRemote ? await later().hostedSync.syncedMemoryPaths() : undefined;
    const root = vantorRootFor(userDataRoot);
    // The user may keep the shared documents in a repository: the next commit would delete them there.
    const staying = new Set([...(await restored.untouched()), ...(await trackedFiles(root))]);
    // An undefined `handoffs` lets all of them go, while an empty list lets none go. Here nothing
    // has to stay, so `synced` can be passed on as it is.
    if (staying.size === 0) return { kinds: ["handoff", "plan"], handoffs: synced };
    // With documents that must stay, leaving the list out would no longer do, so the folder is
    // listed to have something to subtract from. With a.md and b.md there and b.md tracked, only
    // a.md may go.
    const handoffs = synced ?? (await listFiles(join(root, "handoff")));
    // The engine can leave out single handoffs, but not single plans.
    const plans = join(root, "plans", "/");
    // The ending slash in `plans` keeps a sibling folder such as "plans-old" from matching. A
    // single plan that stays holds back all plans.
    const hasPlan = [...staying].some((path) => path.startsWith(plans));
    return {
      kinds: hasPlan ? ["handoff"] : ["handoff", "plan"],
      handoffs: handoffs.filter((path) => !staying.has(path)),
    };
  }

  // Settling covers only the shared documents under `userDataRoot`, not those of projects. It too
  // gets its engine through `engine`, and so fails while memory is off.
  const settle = createSettle({
    sharedMemory: async () => memoryOver(await engine(), [{ root: userDataRoot, readWrite: true }]),
    archivable,
    onChange: memoryLooks.forget,
  });

  agentHostParts.onTurnSettled = settle.schedule;
  agentHostParts.memoryPreamble = createMemoryForPrompts({
    // Read whenever it is asked, so a changed setting counts without a restart.
    isAllowed: async () => (await settings.load()).memoryAgentContext,
    projectKey: (projectId) => later().projectRoots.logicalProjectIdForGrant(projectId),
    account,
  });

  return {
    localMemory,
    memoryLooks,
    memoryIndex,
    memoryArchive: createMemoryArchive({
      localMemory,
      placeOf,
      restored,
      lookAgain: bridge.lookAgain,
      onChange: memoryLooks.forget,
    }),
    memorySurface,
    agentMemoryTool: createMemoryTools({ engine, userDataRoot }),
    probeMemoryEngine: runProbe,
    // Settling is stopped before the bridge, because a settle run asks for the engine and would
    // have it started.
    stopMemoryEngine() {
      settle.stop();
      bridge.stop();
    },
  };
}

import { join } from "node:path";
import { readTextIfPresent } from "../../../base/atomic-file";
import { createJsonStore } from "../../../base/json-store";
import { quietly } from "../../../base/quietly";
import { isPlainObject, isString } from "../../../common/checks";
import { parsedJson } from "../../../common/json";
import {
  type MemoryIndexRunResult,
  type MemoryIndexView,
  type MemoryLocalIndexState,
  type MemorySyncNowResult,
  type MemorySyncPassResult,
  memoryRemoteSkipMessage,
} from "../../../common/memory-engine";
import {
  type EngineMemoryGraph,
  emptyMemoryGraph,
  type MemoryGraphHours,
} from "../../../common/memory-graph";
import { parseMemoryGraph } from "./engine-graph";
import { engineFailure } from "./engine-text";
import { memoryIndexView } from "./index-view";
import { createLastKnown } from "./last-known";
import { countsByKind, indexTotals, type LocalMemory, TWENTY_YEARS_HOURS } from "./local-memory";
import type { SharedLooks } from "./shared-looks";

interface MemoryIndexInput {
  userDataRoot: string;
  /** Fails with why there is no engine. */
  localMemory(): Promise<Pick<LocalMemory, "status" | "index" | "graph">>;
  /** The user has asked: an engine that was missing a moment ago may be there now. */
  lookAgain(): void;
  looks: SharedLooks;
  /** The user is signed in, and Memory is on. */
  isRemoteOn(): Promise<boolean>;
  hostedSync(): Promise<MemorySyncPassResult>;
}

/** In UTF-16 units of JSON. */
const MAX_GRAPH_LENGTH = 2 * 1024 * 1024;

export type MemoryIndex = ReturnType<typeof createMemoryIndex>;

/** What the page asks of the engine's index: how it stands, a new run, and the graph. */
export function createMemoryIndex(input: MemoryIndexInput) {
  const { userDataRoot, localMemory, looks } = input;
  const localState = createJsonStore<MemoryLocalIndexState>({
    path: join(userDataRoot, "memory-local-index.json"),
    parse: parseMemoryLocalIndexState,
    empty: () => ({ lastIndexedAt: null }),
    indent: 2,
    broken: "never",
  });

  async function readIndex(): Promise<MemoryIndexView> {
    const status = await localMemory()
      .then((memory) => memory.status())
      .catch(() => undefined);
    const syncStatus = await readTextIfPresent(join(userDataRoot, "memory-sync-status.json")).catch(
      () => undefined,
    );
    // An engine that answers for no folder at all has nothing to say of what it holds.
    return memoryIndexView(status?.ok ? countsByKind(status) : undefined, parsedJson(syncStatus));
  }

  /** Without word on the account. */
  const view = createLastKnown(
    () => looks.share("index", readIndex),
    memoryIndexView(undefined, undefined),
  );

  async function run(): Promise<MemoryIndexRunResult> {
    input.lookAgain();
    try {
      const result = await (await localMemory()).index();
      if (!result.ok) {
        return { accepted: false, detail: engineFailure(result.message, "Local index failed") };
      }
      const lastIndexedAt = new Date().toISOString();
      // The run is done, whatever becomes of the note on it.
      await quietly(() => localState.update(() => ({ lastIndexedAt })));
      const localIndex = indexTotals(result);
      return { accepted: true, detail: "", localIndex, lastLocalIndexedAt: lastIndexedAt };
    } catch (error) {
      return { accepted: false, detail: engineFailure(error, "Vantor Memory is not running") };
    } finally {
      looks.forget();
    }
  }

  return {
    view,
    viewWithRemote: async (): Promise<MemoryIndexView> => ({
      ...(await view()),
      remote: await input.isRemoteOn().catch(() => false),
    }),
    run,
    localState: () => localState.load().catch(() => ({ lastIndexedAt: null })),

    /** The local index first, then one pass of the hosted sync. */
    async syncNow(): Promise<MemorySyncNowResult> {
      const local = await run();
      const hosted = await input.hostedSync();
      looks.forget();
      const { skipped, skipReason: reason = "key_missing", stopped, verified } = hosted;
      if (!skipped) return { accepted: !stopped, detail: stopped ?? "", sharedVerified: verified };
      if (!local.accepted) return local;
      const remoteSkipped = { reason, message: memoryRemoteSkipMessage(reason) };
      return { ...local, sharedVerified: false, remoteSkipped };
    },

    async graph(hours: MemoryGraphHours | null): Promise<EngineMemoryGraph> {
      const unavailable = { available: false, ...emptyMemoryGraph() };
      try {
        const memory = await localMemory();
        const { ok, graph } = await memory.graph("", hours ?? TWENTY_YEARS_HOURS);
        const fits = ok && JSON.stringify(graph).length <= MAX_GRAPH_LENGTH;
        return fits ? { available: true, ...parseMemoryGraph(graph) } : unavailable;
      } catch {
        return unavailable;
      }
    },
  };
}

function parseMemoryLocalIndexState(value: unknown): MemoryLocalIndexState {
  if (!isPlainObject(value)) throw new Error("Invalid local index state");
  const lastIndexedAt = isString(value.lastIndexedAt) ? value.lastIndexedAt.trim() : "";
  if (lastIndexedAt === "") return { lastIndexedAt: null };
  if (Number.isNaN(Date.parse(lastIndexedAt))) throw new Error("Invalid local index state");
  return { lastIndexedAt };
}

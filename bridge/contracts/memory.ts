/*
 * Types the channels for the memory engine, its settings, its documents and its graph. A page
 * reads the settings once with `get`, then changes them one at a time. Documents are found by
 * browsing and opened singly for their body. Archiving takes two calls: a preview for a project,
 * then an execution with the paths that the user has confirmed from it.
 */
import type {
  MemoryBrowsePage,
  MemoryBrowseRequest,
  MemoryObject,
  MemoryOpenRequest,
} from "../../common/memory-documents";
import type {
  MemoryArchivePreview,
  MemoryArchiveResult,
  MemoryIndexRunResult,
  MemoryIndexView,
  MemoryLocalIndexState,
  MemoryRestoreResult,
  MemorySyncNowResult,
  MemorySyncPassResult,
  QuorleProbe,
} from "../../common/memory-engine";
import type {
  EngineMemoryGraph,
  MemoryGraphHours,
  MemoryGraphSession,
} from "../../common/memory-graph";
import type {
  MemoryBinding,
  MemoryMode,
  MemorySettingsAnswer,
  MemorySettingsView,
} from "../../common/memory-settings";
import type { MemorySurface } from "../../common/memory-surface";

/**
 * The calls that change or test settings answer `MemorySettingsAnswer`, not the
 * `MemorySettingsView` of `get`, so the two can't be handled as one type without a look at both.
 * `hours` of the graph may be null but must be present.
 */
export interface MemoryRequests {
  "vantor:quorle:status": () => QuorleProbe;
  "vantor:quorle:index": () => MemoryIndexView;
  "vantor:quorle:indexRun": () => MemoryIndexRunResult;
  "vantor:quorle:sync": () => MemorySyncNowResult;
  "vantor:quorle:graph": (request: { hours: MemoryGraphHours | null }) => EngineMemoryGraph;

  "vantor:memory:get": () => MemorySettingsView;
  "vantor:memory:setEnabled": (request: { enabled: boolean }) => MemorySettingsAnswer;
  "vantor:memory:setMode": (request: { mode: MemoryMode }) => MemorySettingsAnswer;
  "vantor:memory:setAgentContext": (request: { enabled: boolean }) => MemorySettingsAnswer;
  "vantor:memory:saveBinding": (request: MemoryBinding) => MemorySettingsAnswer;
  "vantor:memory:testConnection": () => MemorySettingsAnswer;

  "vantor:memory:context": () => MemorySurface;
  "vantor:memory:browse": (request: MemoryBrowseRequest) => MemoryBrowsePage;
  // Null for a document without a body of its own.
  "vantor:memory:open": (request: MemoryOpenRequest) => { body: string | null };

  "vantor:memory:archivePreview": (request: { project: string }) => MemoryArchivePreview;
  "vantor:memory:archiveExecute": (request: {
    /**
     * The preview takes the same field, so pass the project that was previewed; the paths below
     * were confirmed for that one.
     */
    project: string;
    /** What the user has confirmed. */
    paths: string[];
  }) => MemoryArchiveResult;
  "vantor:memory:restore": (
    request: Pick<MemoryObject, "project" | "workspace"> & { path: string },
  ) => MemoryRestoreResult;
  "vantor:memory:hostedSync": () => MemorySyncPassResult;
  "vantor:memory:localIndexGet": () => MemoryLocalIndexState;

  "vantor:memory:graphSessionGet": () => MemoryGraphSession;
  "vantor:memory:graphSessionSet": (session: MemoryGraphSession) => void;
}

/**
 * The payload is a bare string, with no project or workspace beside it.
 */
export interface MemoryEvents {
  /** A memory object that the page is to look for. */
  "vantor:memory:navigate": string;
}

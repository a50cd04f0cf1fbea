/*
 * Connects the window's memory channels with the services that answer them. Each registration
 * names a channel, a reader for the payload and a handler, which gets what the reader returns.
 * Handlers only pass the call on to the index, the archive, the surface or the probe. The archive
 * channels share one reader, which falls back to empty values.
 */
import {
  MEMORY_ARCHIVE_EXECUTE_CHANNEL,
  MEMORY_ARCHIVE_PREVIEW_CHANNEL,
  MEMORY_CONTEXT_CHANNEL,
  MEMORY_LOCAL_INDEX_GET_CHANNEL,
  MEMORY_RESTORE_CHANNEL,
  QUORLE_GRAPH_CHANNEL,
  QUORLE_INDEX_CHANNEL,
  QUORLE_INDEX_RUN_CHANNEL,
  QUORLE_STATUS_CHANNEL,
  QUORLE_SYNC_CHANNEL,
} from "../../../bridge/channels";
import { isPlainObject, isString, oneOf, orNull } from "../../../common/checks";
import { MEMORY_GRAPH_HOURS } from "../../../common/memory-graph";
import { payload } from "../../core/payload";
import { handle, ignored, noPayload } from "../../core/requests";
import type { Services } from "../../services";

export function registerMemoryEngineRequests(services: Services): void {
  const { memoryArchive, memoryIndex, memorySurface } = services;

  handle(QUORLE_STATUS_CHANNEL, noPayload("Rejected QUORLE request"), () => {
    // The window asks this when the user tries again, before it looks at everything else.
    memorySurface.askAgain();
    return services.probeMemoryEngine();
  });
  handle(QUORLE_INDEX_CHANNEL, noPayload("Rejected Memory index request"), () =>
    memoryIndex.viewWithRemote(),
  );
  handle(QUORLE_INDEX_RUN_CHANNEL, noPayload("Rejected Memory index run request"), () =>
    memoryIndex.run(),
  );
  handle(QUORLE_SYNC_CHANNEL, noPayload("Rejected Memory sync request"), () =>
    memoryIndex.syncNow(),
  );
  handle(QUORLE_GRAPH_CHANNEL, parseGraphRequest, ({ hours }) => memoryIndex.graph(hours));
  handle(MEMORY_LOCAL_INDEX_GET_CHANNEL, ignored, () => memoryIndex.localState());
  handle(MEMORY_CONTEXT_CHANNEL, ignored, () => memorySurface.read());

  handle(MEMORY_ARCHIVE_PREVIEW_CHANNEL, readArchiveRequest, ({ project }) =>
    memoryArchive.preview(project),
  );
  handle(MEMORY_ARCHIVE_EXECUTE_CHANNEL, readArchiveRequest, ({ project, paths }) =>
    memoryArchive.execute(project, paths),
  );
  // Restoring takes the single `path`, archiving the list `paths`; the shared reader supplies
  // both, and each handler picks its own.
  handle(MEMORY_RESTORE_CHANNEL, readArchiveRequest, ({ project, path, workspace }) =>
    memoryArchive.restore(project, path, workspace),
  );
}

/**
 * Set when the module has loaded, so `registerMemoryEngineRequests` may use it although it stands
 * further up, as long as nobody calls that during the import.
 */
const parseGraphRequest = payload("Rejected Memory graph request", {
  hours: orNull(oneOf(MEMORY_GRAPH_HOURS)),
});

/** Refuses nothing: what is missing or wrong counts as empty, and the answer says so. */
function readArchiveRequest(value: unknown) {
  // `{ project: " app ", paths: ["a", 3] }` gives project "app", paths ["a"], and "" for path and
  // workspace. The workspace isn't trimmed: local memory compares roots character by character.
  const { project, path, paths, workspace } = isPlainObject(value) ? value : {};
  return {
    project: isString(project) ? project.trim() : "",
    path: isString(path) ? path.trim() : "",
    workspace: isString(workspace) ? workspace : "",
    paths: Array.isArray(paths) ? paths.filter(isString) : [],
  };
}

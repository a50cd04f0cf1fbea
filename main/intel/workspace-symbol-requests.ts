/*
 * Connects the workspace symbol channels to the symbol index. Status and queries are about the
 * active project, which is looked up anew for each request, while an ingested text names its own
 * project.
 */
import {
  WORKSPACE_INTEL_INGEST_CHANNEL,
  WORKSPACE_INTEL_QUERY_CHANNEL,
  WORKSPACE_INTEL_REBUILD_CHANNEL,
  WORKSPACE_INTEL_STATUS_CHANNEL,
} from "../../bridge/channels";
import { isRootId, textOf } from "../../common/checks";
import { OUTLINE_TEXT_CAP } from "../../common/text-outline";
import { payload } from "../core/payload";
import { handle, ignored } from "../core/requests";
import type { Services } from "../services";
import { isSymbolPath } from "./workspace-symbols";

const REFUSAL = "Rejected workspace symbols";

export function registerWorkspaceSymbolRequests(services: Services): void {
  const { projectRoots, workspaceSymbols } = services;
  const focusedId = async () => (await services.activeProjectRoot())?.id ?? null;

  handle(WORKSPACE_INTEL_STATUS_CHANNEL, ignored, async () =>
    workspaceSymbols.status(await focusedId()),
  );
  handle(WORKSPACE_INTEL_REBUILD_CHANNEL, ignored, workspaceSymbols.rebuild);
  // A text for a project that isn't registered is not stored, nor is it an error: the caller gets
  // the status of the active project instead.
  handle(WORKSPACE_INTEL_INGEST_CHANNEL, parseIngest, async (document) => {
    const isRegistered = (await projectRoots.loadProjects()).some(
      ({ id }) => id === document.rootId,
    );
    return isRegistered
      ? workspaceSymbols.ingest(document)
      : workspaceSymbols.status(await focusedId());
  });
  handle(WORKSPACE_INTEL_QUERY_CHANNEL, parseQuery, async ({ query }) => {
    const projectId = await focusedId();
    const symbols = projectId === null ? [] : await workspaceSymbols.query(projectId, query);
    // The id goes along so that the caller can tell which project was active when the names were
    // looked up.
    return { projectId, symbols };
  });
}

const parseIngest = payload(REFUSAL, {
  rootId: isRootId,
  relativePath: isSymbolPath,
  text: textOf(0, OUTLINE_TEXT_CAP),
});

const parseQuery = payload(REFUSAL, { query: textOf(0, 200) });

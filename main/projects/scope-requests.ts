import {
  SCOPE_ADD_CANDIDATE_CHANNEL,
  SCOPE_ADD_FOLDERS_CHANNEL,
  SCOPE_APPLY_CHANNEL,
  SCOPE_BEGIN_CHANNEL,
  SCOPE_CANCEL_CHANNEL,
  SCOPE_CHANGE_ROOT_CHANNEL,
  SCOPE_REMOVE_CHANNEL,
  SCOPE_SET_PRIMARY_CHANNEL,
} from "../../bridge/channels";
import { hasExactKeys, isOneOf, isUuid } from "../../common/checks";
import {
  SCOPE_TABS,
  type ScopeDraftRequest,
  type ScopeTabRequest,
  type ScopeTokenRequest,
} from "../../common/scope";
import { enqueue } from "../core/global-queue";
import { handle, ignored } from "../core/requests";
import type { Services } from "../services";
import { primaryProject } from "./agent-focus";
import { followFolderChange } from "./folder-changes";
import { pickFolders } from "./folder-picker";
import {
  addScopeCandidate,
  addScopeFolders,
  changeScopeRoot,
  removeScopeFolder,
  type ScopeDraft,
  scopeDraftView,
  setScopePrimary,
} from "./scope-draft";

export function registerScopeRequests(services: Services): void {
  const { desktop, knowledgeFolders, projectRoots, scopeSession } = services;
  const { requireScopeDraft } = scopeSession;

  async function change(draftId: string, step: (draft: ScopeDraft) => unknown) {
    const draft = requireScopeDraft(draftId);
    await step(draft);
    return scopeDraftView(draft);
  }

  handle(SCOPE_BEGIN_CHANNEL, ignored, async () => scopeDraftView(await scopeSession.begin()));
  handle(SCOPE_ADD_FOLDERS_CHANNEL, parseScopeTabRequest, ({ draftId, tab }, sender) =>
    change(draftId, async (draft) => {
      const scope = tab === "workspace" ? "Workspace" : "Knowledge";
      const title = `Add folders to ${scope} Scope`;
      const folders = await pickFolders(desktop, sender, title, { multiple: true });
      if (folders.length > 0) await addScopeFolders(draft, tab, folders);
    }),
  );
  handle(SCOPE_ADD_CANDIDATE_CHANNEL, parseScopeTokenRequest, ({ draftId, tab, token }) =>
    change(draftId, (draft) => addScopeCandidate(draft, tab, token)),
  );
  handle(SCOPE_REMOVE_CHANNEL, parseScopeTokenRequest, ({ draftId, tab, token }) =>
    change(draftId, (draft) => removeScopeFolder(draft, tab, token)),
  );
  handle(SCOPE_SET_PRIMARY_CHANNEL, parseScopeTokenRequest, ({ draftId, tab, token }) => {
    if (tab !== "workspace") throw rejected();
    return change(draftId, (draft) => setScopePrimary(draft, token));
  });
  handle(SCOPE_CHANGE_ROOT_CHANNEL, parseScopeTabRequest, ({ draftId, tab }, sender) =>
    change(draftId, async (draft) => {
      const [folder] = await pickFolders(desktop, sender, "Choose discovery root");
      if (folder !== undefined) await changeScopeRoot(draft, tab, folder);
    }),
  );

  handle(SCOPE_APPLY_CHANNEL, parseScopeDraftRequest, ({ draftId }) => {
    // A draft that is no longer the current one fails at once and does not wait in the queue.
    requireScopeDraft(draftId);
    return enqueue(SCOPE_APPLY_CHANNEL, async () => {
      // The user may have discarded it meanwhile.
      const draft = requireScopeDraft(draftId);
      const primaryBefore = await primaryProject(services);
      const { error, ...removed } = await scopeSession.applyScopeDraft(draft);
      if (error === null) await followFolderChange(services, { ...removed, primaryBefore });
      return {
        applied: error === null,
        error,
        draft: error === null ? null : await scopeDraftView(draft),
        projects: await projectRoots.listProjects(),
        knowledge: await knowledgeFolders.listKnowledge(),
      };
    });
  });
  handle(SCOPE_CANCEL_CHANNEL, parseScopeDraftRequest, ({ draftId }) =>
    scopeSession.cancel(draftId),
  );
}

function parseScopeDraftRequest(payload: unknown): ScopeDraftRequest {
  if (hasExactKeys(payload, ["draftId"]) && isUuid(payload.draftId)) {
    return { draftId: payload.draftId };
  }
  throw rejected();
}

function parseScopeTabRequest(payload: unknown): ScopeTabRequest {
  if (hasExactKeys(payload, ["draftId", "tab"])) {
    const { draftId, tab } = payload;
    if (isUuid(draftId) && isOneOf(tab, SCOPE_TABS)) return { draftId, tab };
  }
  throw rejected();
}

function parseScopeTokenRequest(payload: unknown): ScopeTokenRequest {
  if (hasExactKeys(payload, ["draftId", "tab", "token"])) {
    const { draftId, tab, token } = payload;
    if (isUuid(token)) return { ...parseScopeTabRequest({ draftId, tab }), token };
  }
  throw rejected();
}

function rejected() {
  return new Error("Rejected scope request");
}

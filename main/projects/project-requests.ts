/*
 * Answers the app's requests about project folders and about the access that agents have to them.
 * Each handler gets a payload through a parser, which throws on a wrong shape, then calls the
 * services and returns the new project list or access status. Changes to the list are followed by
 * `followFocus` or `followFolderChange`, which must come after the change has been made. The
 * handlers keep no state of their own; it all lies in `services`.
 */
import {
  PROJECT_ACCESS_RESPOND_CHANNEL,
  PROJECT_ACCESS_REVOKE_CHANNEL,
  PROJECT_ACCESS_STATUS_CHANNEL,
  PROJECTS_ADD_CHANNEL,
  PROJECTS_LIST_CHANNEL,
  PROJECTS_NOTE_EDITOR_CHANNEL,
  PROJECTS_REMOVE_CHANNEL,
  PROJECTS_SET_PRIMARY_CHANNEL,
  PROJECTS_SET_VISIBLE_CHANNEL,
} from "../../bridge/channels";
import { hasExactKeys, isOneOf, isRootId } from "../../common/checks";
import { PROJECT_CAPABILITIES, type ProjectCapability } from "../../common/project-access";
import type { ProjectFileRef } from "../../common/projects";
import { IN_OTHER_SCOPE } from "../../common/scope";
import { enqueue } from "../core/global-queue";
import { handle, handleInTurn, ignored } from "../core/requests";
import type { Services } from "../services";
import { parseProjectAccessAnswer } from "./access-prompts";
import { followFocus, primaryProject } from "./agent-focus";
import { followFolderChange } from "./folder-changes";
import { pickFolders } from "./folder-picker";
import { parseFilesListPayload, parseRemovePayload } from "./payloads";
import { refuseRegistered } from "./root-jail";

export function registerProjectRootRequests(services: Services): void {
  const { desktop, projectRoots } = services;

  // Handed over as a bare function, so `listProjects` must not depend on `this`.
  handle(PROJECTS_LIST_CHANNEL, ignored, projectRoots.listProjects);
  handle(PROJECTS_ADD_CHANNEL, ignored, async (_request, sender) => {
    // The user chooses before anything is queued, so an open picker doesn't hold up the queue.
    const [folder] = await pickFolders(desktop, sender, "Add project folder");
    // Nothing was picked: the answer is the list as it stands.
    if (folder === undefined) return projectRoots.listProjects();
    return enqueue(PROJECTS_ADD_CHANNEL, async () => {
      // Loaded inside the queued job rather than before it, so that the check goes by the
      // knowledge folders as they are when its turn comes.
      const knowledge = await services.knowledgeFolders.loadKnowledgeSources();
      // Has to come before the add: when it rejects, the project list is still untouched.
      await refuseRegistered(folder, knowledge, IN_OTHER_SCOPE.workspace);
      const projects = await projectRoots.addProjectRoot(folder);
      await followFolderChange(services);
      return projects;
    });
  });
  handleInTurn(PROJECTS_SET_VISIBLE_CHANNEL, parseVisiblePayload, async ({ id, visible }) => {
    const projects = await projectRoots.setProjectVisible(id, visible);
    await followFocus(services);
    return projects;
  });
  // The payload is a project's id and nothing more, so the parser for removals serves here too.
  handleInTurn(PROJECTS_SET_PRIMARY_CHANNEL, parseRemovePayload, async ({ id }) => {
    // Read before the change, because afterwards the former primary project could no longer be
    // asked for.
    const primaryBefore = await primaryProject(services);
    const projects = await projectRoots.setProjectPrimary(id);
    await followFocus(services, primaryBefore);
    return projects;
  });
  handleInTurn(PROJECTS_REMOVE_CHANNEL, parseRemovePayload, async ({ id }) => {
    const primaryBefore = await primaryProject(services);
    // On failure the project's access is revoked first and the error passed on after that, so the
    // follow-up below is skipped. If the revoke fails as well, its error is the one that the
    // caller gets.
    const projects = await projectRoots.removeProjectRoot(id).catch(async (error) => {
      // The list may have lost the project already: its agents are to stop all the same.
      await services.requireProjectAccess().revoke(id);
      throw error;
    });
    // Gets the removed id and the former primary project, since neither can be read from the list
    // any more.
    await followFolderChange(services, { removedProjects: [id], primaryBefore });
    return projects;
  });
  handle(PROJECTS_NOTE_EDITOR_CHANNEL, parseEditorDocument, async (document, sender) => {
    // Null stands for no document: nothing is noted as used, but the focus is still followed.
    if (document) {
      // Awaited for its rejection alone; the resolved path isn't needed. A document that it
      // rejects is never noted as used.
      await projectRoots.resolveProjectPath(document);
      services.openDocuments.used(sender, document);
    }
    return followFocus(services);
  });
}

export function registerProjectAccessRequests(services: Services): void {
  const { accessPrompts, projectAccessProject, requireProjectAccess } = services;

  // The page sends just an id. The name and path for the status are looked up here, and the path
  // matters, as a grant counts for one place.
  handle(PROJECT_ACCESS_STATUS_CHANNEL, parseRemovePayload, async ({ id }) =>
    requireProjectAccess().status(await projectAccessProject(id)),
  );
  handle(PROJECT_ACCESS_REVOKE_CHANNEL, parseProjectAccessRevokePayload, async (revoked) => {
    // Without a capability this takes back both read and write.
    await requireProjectAccess().revoke(revoked.id, revoked.capability);
    // Asked for after the revoke, so the answer shows its result. If the revoke rejects, no status
    // is returned.
    return requireProjectAccess().status(await projectAccessProject(revoked.id));
  });
  handle(PROJECT_ACCESS_RESPOND_CHANNEL, parseProjectAccessAnswer, (answer, { pageId }) =>
    accessPrompts.respond(answer, pageId),
  );
}

function parseEditorDocument(payload: unknown): ProjectFileRef | null {
  return payload === null ? null : parseFilesListPayload(payload);
}

function parseVisiblePayload(payload: unknown): { id: string; visible: boolean } {
  if (hasExactKeys(payload, ["id", "visible"])) {
    const { id, visible } = payload;
    if (isRootId(id) && typeof visible === "boolean") return { id, visible };
  }
  throw new Error("Rejected project update");
}

/**
 * Accepts an id alone or an id with a known capability. An unknown capability throws instead of
 * being dropped, as dropping it would widen the revoke to both.
 */
function parseProjectAccessRevokePayload(payload: unknown): {
  id: string;
  capability?: ProjectCapability;
} {
  if (hasExactKeys(payload, ["id"]) && isRootId(payload.id)) return { id: payload.id };
  if (hasExactKeys(payload, ["id", "capability"])) {
    const { id, capability } = payload;
    if (isRootId(id) && isOneOf(capability, PROJECT_CAPABILITIES)) return { id, capability };
  }
  throw new Error("Rejected project access update");
}

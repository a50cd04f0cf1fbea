/*
 * Connects the knowledge channels with the folders, the desktop and the document grants. Payloads
 * come in as unknown and pass through a parser that returns typed fields or throws, so handlers
 * see checked values. Handlers that touch a file first turn its reference into a real path, which
 * also refuses what leads outside. Adding and removing a folder are followed by
 * followFolderChange, which has to run after the registry has been changed.
 */
import { basename } from "node:path";
import {
  KNOWLEDGE_ADD_CHANNEL,
  KNOWLEDGE_COPY_PATH_CHANNEL,
  KNOWLEDGE_FILES_CHANNEL,
  KNOWLEDGE_LIST_CHANNEL,
  KNOWLEDGE_OPEN_CHANNEL,
  KNOWLEDGE_OPEN_IN_BROWSER_CHANNEL,
  KNOWLEDGE_REMOVE_CHANNEL,
  KNOWLEDGE_REVEAL_CHANNEL,
  KNOWLEDGE_SET_VISIBLE_CHANNEL,
} from "../../bridge/channels";
import { hasExactKeys, isUuid } from "../../common/checks";
import type { KnowledgeFileRef, KnowledgeOpenResult } from "../../common/knowledge";
import { IN_OTHER_SCOPE } from "../../common/scope";
import { enqueue } from "../core/global-queue";
import { handle, handleInTurn, ignored } from "../core/requests";
import type { Services } from "../services";
import { followFolderChange, knowledgeScope } from "./folder-changes";
import { pickFolders } from "./folder-picker";
import { isRelativePath } from "./payloads";
import { refuseRegistered } from "./root-jail";

export function registerKnowledgeRequests(services: Services): void {
  const { desktop, documents, fileDocumentGrants, knowledgeFolders } = services;
  const { resolveKnowledgePath } = knowledgeFolders;

  handle(KNOWLEDGE_LIST_CHANNEL, ignored, knowledgeFolders.listKnowledge);
  handle(KNOWLEDGE_ADD_CHANNEL, ignored, async (_request, sender) => {
    // The dialog is awaited before anything is queued, so a user who takes long to choose doesn't
    // hold up the queue. Only the first folder picked is used.
    const [folder] = await pickFolders(desktop, sender, "Add knowledge folder");
    // Nothing was picked: the answer is the list as it stands.
    if (folder === undefined) return knowledgeFolders.listKnowledge();
    return enqueue(KNOWLEDGE_ADD_CHANNEL, async () => {
      const projects = await services.projectRoots.loadProjects();
      // The projects are loaded inside the queued task and the check comes before the add, so a
      // refused folder is never stored.
      await refuseRegistered(folder, projects, IN_OTHER_SCOPE.knowledge);
      const sources = await knowledgeFolders.addKnowledgeRoot(folder);
      await followFolderChange(services);
      return sources;
    });
  });
  handleInTurn(KNOWLEDGE_SET_VISIBLE_CHANNEL, parseKnowledgeVisible, ({ id, agentVisible }) =>
    knowledgeFolders.setKnowledgeVisible(id, agentVisible),
  );
  handleInTurn(KNOWLEDGE_REMOVE_CHANNEL, parseKnowledgeId, async ({ id }) => {
    const sources = await knowledgeFolders.removeKnowledge(id);
    // The id is handed on because the registry no longer knows it at this point.
    await followFolderChange(services, { removedKnowledge: [id] });
    return sources;
  });

  handle(KNOWLEDGE_FILES_CHANNEL, parseKnowledgeFileRequest, knowledgeFolders.listKnowledgeFiles);
  handle(KNOWLEDGE_OPEN_CHANNEL, parseKnowledgeFileRequest, async (ref) => {
    const path = await resolveKnowledgePath(ref);
    const name = basename(path);
    const scope = knowledgeScope(ref.id);
    // The grant covers this one file, and its id then serves as the `rootId`. That is why the
    // relative path below is just the file's name: "notes/a.md" is opened as "a.md". Documents
    // from knowledge folders are granted for reading only.
    const rootId = fileDocumentGrants.issue(path, { scope, writable: false });
    try {
      const document = await documents.openDocumentForEditor({ rootId, relativePath: name });
      return { rootId, relativePath: name, name, document } satisfies KnowledgeOpenResult;
    } catch (error) {
      // The page never learns this id when opening fails, so nobody else could give the grant
      // back.
      fileDocumentGrants.revoke(rootId);
      throw error;
    }
  });
  handle(KNOWLEDGE_COPY_PATH_CHANNEL, parseKnowledgeFileRequest, async (ref) =>
    desktop.writeClipboardText(await resolveKnowledgePath(ref)),
  );
  handle(KNOWLEDGE_REVEAL_CHANNEL, parseKnowledgeFileRequest, async (ref) =>
    desktop.reveal(await resolveKnowledgePath(ref)),
  );
  handle(KNOWLEDGE_OPEN_IN_BROWSER_CHANNEL, parseKnowledgeFileRequest, async (ref) => {
    // A failure comes back as a value and not as an error, so it has to be turned into one for the
    // request to fail.
    const failure = await desktop.openPath(await resolveKnowledgePath(ref));
    if (failure) throw new Error("The file could not be opened.");
  });
}

function parseKnowledgeVisible(payload: unknown): { id: string; agentVisible: boolean } {
  // A payload with a further key is refused as well, not trimmed.
  if (hasExactKeys(payload, ["id", "agentVisible"])) {
    const { id, agentVisible } = payload;
    if (isUuid(id) && typeof agentVisible === "boolean") return { id, agentVisible };
  }
  throw rejected();
}

function parseKnowledgeId(payload: unknown): { id: string } {
  if (hasExactKeys(payload, ["id"]) && isUuid(payload.id)) return { id: payload.id };
  throw rejected();
}

function parseKnowledgeFileRequest(payload: unknown): KnowledgeFileRef {
  if (hasExactKeys(payload, ["id", "relativePath"])) {
    const { id, relativePath } = payload;
    // Refuses "." and ".." as whole parts of a path, with either slash: "../a", "a/.." and
    // "a\..\b" fail. Names that merely contain dots, such as "..a" or "a.b", pass, and so does the
    // empty path.
    if (
      isUuid(id) &&
      isRelativePath(relativePath) &&
      !/(?:^|[/\\])\.\.?(?:$|[/\\])/.test(relativePath)
    ) {
      return { id, relativePath };
    }
  }
  throw rejected();
}

function rejected() {
  return new Error("Rejected knowledge request");
}

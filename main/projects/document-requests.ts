import { join, sep } from "node:path";
import {
  DOCUMENTS_CHANGE_CHANNEL,
  DOCUMENTS_CLOSE_CHANNEL,
  DOCUMENTS_OPEN_CHANNEL,
  DOCUMENTS_OPEN_LINK_CHANNEL,
  DOCUMENTS_PATH_ACTION_CHANNEL,
  DOCUMENTS_PICK_OPEN_CHANNEL,
  DOCUMENTS_SAVE_AS_CHANNEL,
  DOCUMENTS_SAVE_CHANNEL,
} from "../../bridge/channels";
import { hasExactKeys, isOneOf, isPlainObject, isRootId, textOf } from "../../common/checks";
import {
  DOCUMENT_CHANGE_LIMIT,
  type DocumentLinkRequest,
  type DocumentLinkResult,
  type DocumentPathActionRequest,
  type DocumentSaveAsRequest,
  type DocumentSaveRequest,
  NEWLINE_STYLES,
  OPEN_TAB_CAP,
  UNTITLED_DOCUMENT_ROOT_ID,
} from "../../common/documents";
import type { Sender } from "../../desktop/desktop";
import { payload } from "../core/payload";
import { handle, handleInTurn, ignored } from "../core/requests";
import type { Services } from "../services";
import { resolveLinkTarget } from "./document-links";
import { isRelativePath, parseFilesListPayload } from "./payloads";

const MAX_HREF_LENGTH = 4096;
const MAX_NAME_LENGTH = 256;

export function registerDocumentRequests(services: Services): void {
  const { desktop, documents, documentPickers, fileDocumentGrants, requireGrantFsWatch } = services;
  const { openDocuments } = services;

  handle(DOCUMENTS_OPEN_CHANNEL, parseFilesListPayload, async (request, sender) => {
    const document = await documents.openDocumentForEditor(request);
    openDocuments.opened(sender, request, document.text);
    return document;
  });
  handle(DOCUMENTS_PICK_OPEN_CHANNEL, ignored, async (_request, sender) => {
    const picked = await documentPickers.pickOpenDocumentFile(sender.window);
    if (!picked.cancelled) openDocuments.opened(sender, picked, picked.text);
    return picked;
  });
  handleInTurn(DOCUMENTS_SAVE_CHANNEL, parseStoredDocument, async (request, sender) => {
    const { pageId } = sender;
    const { rootId, relativePath } = request;
    const saved = await documents.saveDocument(request, (path, state) => {
      // Behind a link lies another entry, of which the page doesn't know that it has changed.
      const isLinked = !path.endsWith(join(sep, relativePath));
      if (!isLinked) requireGrantFsWatch().noteOwnChange(path, { pageId, rootId }, state);
    });
    openDocuments.saved(sender, request);
    return saved;
  });
  handle(DOCUMENTS_SAVE_AS_CHANNEL, parseDocumentSaveAsPayload, async (request, sender) => {
    const saved = await documentPickers.pickSaveDocumentAs(request, sender.window);
    if (saved.cancelled) return saved;
    openDocuments.saved(sender, saved);
    const isSame = saved.rootId === request.rootId && saved.relativePath === request.relativePath;
    if (!isSame) openDocuments.closed(sender, request);
    openDocuments.opened(sender, saved, request.text);
    return saved;
  });
  handle(DOCUMENTS_CLOSE_CHANNEL, parseFilesListPayload, (request, sender) => {
    fileDocumentGrants.revoke(request.rootId);
    openDocuments.closed(sender, request);
  });
  handle(DOCUMENTS_PATH_ACTION_CHANNEL, parseDocumentPathActionPayload, (request) =>
    documents.documentPathAction(request, desktop.writeClipboardText, desktop.reveal),
  );
  handle(DOCUMENTS_OPEN_LINK_CHANNEL, parseDocumentLinkPayload, openDocumentLink);
  handle(DOCUMENTS_CHANGE_CHANNEL, parseDocumentChange, (change, sender) => {
    openDocuments.changed(sender, change, change.text);
  });

  async function openDocumentLink(
    request: DocumentLinkRequest,
    sender: Sender,
  ): Promise<DocumentLinkResult> {
    const { rootId, fromRelativePath, href } = request;
    const target = resolveLinkTarget(fromRelativePath, href);
    if (target.kind === "external") {
      await desktop.openUrl(target.url);
      return { kind: "external" };
    }
    const { relativePath } = target;
    const document = await documents.openDocumentForEditor({ rootId, relativePath });
    openDocuments.opened(sender, { rootId, relativePath }, document.text);
    return { kind: "document", relativePath, document };
  }
}

function parseDocumentSavePayload(payload: unknown): DocumentSaveRequest {
  const keys = ["rootId", "relativePath", "text", "revision", "newline", "bom"] as const;
  if (hasExactKeys(payload, keys)) {
    const { rootId, relativePath, text, revision, newline, bom } = payload;
    const isDocument = isRootId(rootId) && isRelativePath(relativePath);
    const isBase = typeof revision === "string" && /^[0-9a-f]{64}$/.test(revision);
    if (isDocument && isBase && typeof text === "string") {
      if (isOneOf(newline, NEWLINE_STYLES) && typeof bom === "boolean") {
        return { rootId, relativePath, text, revision, newline, bom };
      }
    }
  }
  throw new Error("Rejected document");
}

/** A new document has no place yet that it could be saved to. */
function parseStoredDocument(payload: unknown): DocumentSaveRequest {
  const request = parseDocumentSavePayload(payload);
  if (request.rootId === UNTITLED_DOCUMENT_ROOT_ID) throw new Error("Rejected document");
  return request;
}

const parseDocumentChange = payload("Rejected document", {
  rootId: isRootId,
  relativePath: textOf(1, 1024),
  text: textOf(0, DOCUMENT_CHANGE_LIMIT),
});

function parseDocumentSaveAsPayload(payload: unknown): DocumentSaveAsRequest {
  if (isPlainObject(payload)) {
    const { suggestedName, openTabs, ...document } = payload;
    const isName = typeof suggestedName === "string" && suggestedName.length <= MAX_NAME_LENGTH;
    const isList = Array.isArray(openTabs) && openTabs.length <= OPEN_TAB_CAP;
    if (isName && !suggestedName.includes("\0") && isList) {
      const tabs = openTabs.map(parseFilesListPayload);
      return { ...parseDocumentSavePayload(document), suggestedName, openTabs: tabs };
    }
  }
  throw new Error("Rejected document");
}

function parseDocumentPathActionPayload(payload: unknown): DocumentPathActionRequest {
  if (hasExactKeys(payload, ["rootId", "relativePath", "action"])) {
    const { rootId, relativePath, action } = payload;
    const isStored = isRootId(rootId) && rootId !== UNTITLED_DOCUMENT_ROOT_ID;
    if (
      isStored &&
      isRelativePath(relativePath) &&
      isOneOf(action, ["copy-path", "reveal"] as const)
    ) {
      return { rootId, relativePath, action };
    }
  }
  throw new Error("Rejected path action");
}

function parseDocumentLinkPayload(payload: unknown): DocumentLinkRequest {
  if (hasExactKeys(payload, ["rootId", "fromRelativePath", "href"])) {
    const { rootId, fromRelativePath, href } = payload;
    const isLink =
      typeof href === "string" && href.length <= MAX_HREF_LENGTH && !href.includes("\0");
    if (isRootId(rootId) && isRelativePath(fromRelativePath) && isLink) {
      return { rootId, fromRelativePath, href };
    }
  }
  throw new Error("Rejected link");
}

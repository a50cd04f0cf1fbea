import type { BigIntStats } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { untilDiskAnswers } from "../../base/folder-probe";
import { atPinnedPath, READ_PLAIN_FILE } from "../../base/pinned-folder";
import {
  DOCUMENT_BYTE_LIMIT,
  DOCUMENT_REFUSALS,
  type DocumentPathActionRequest,
  type DocumentPathActionResult,
  type DocumentPreview,
  type DocumentSaved,
  type DocumentSaveRequest,
  EMPTY_FILE_REVISION,
  type OpenedDocument,
} from "../../common/documents";
import { isUnsupportedMedia, previewKindFromFilename } from "../../common/preview-kind";
import type { ProjectFileRef } from "../../common/projects";
import { replaceDocument, statDocument } from "./document-file";
import { decodeDocumentText, encodeDocumentText, revisionOf } from "./document-text";
import type { FileGrantStore } from "./file-grants";
import { isMissing } from "./root-jail";

/** An HTML page is shown up to this size, and can be edited up to the limit for all documents. */
const PREVIEW_HTML_BYTE_LIMIT = 8 * 1024 * 1024;

export interface PreviewedDocument extends DocumentPreview {
  revision: string;
  byteLength: number;
}

export interface DocumentsInput {
  resolveProjectPath(ref: ProjectFileRef): Promise<string>;
  grants: FileGrantStore;
  /** Without it HTML opens as text and media can't be opened. */
  createPreviewSession?(ref: ProjectFileRef): Promise<PreviewedDocument>;
}

export type Documents = ReturnType<typeof createDocuments>;

const previewOf = ({ kind, sessionId, entryUrl }: PreviewedDocument): DocumentPreview => ({
  kind,
  sessionId,
  entryUrl,
});

function tellIfProtected(error: NodeJS.ErrnoException): never {
  throw ["EACCES", "EPERM"].includes(error.code ?? "")
    ? new Error(DOCUMENT_REFUSALS.writeProtected)
    : error;
}

/** Reads and writes the files that the editor shows. */
export function createDocuments(input: DocumentsInput) {
  const { resolveProjectPath, grants, createPreviewSession } = input;

  /** Where a document lies. Only existing files have to be there. */
  async function documentPath(ref: ProjectFileRef, { toWrite = false } = {}): Promise<string> {
    const { rootId, relativePath } = ref;
    if (grants.has(rootId)) {
      const path = grants.resolve(rootId, relativePath);
      if (path !== undefined && (!toWrite || grants.writable(rootId))) {
        await untilDiskAnswers(path);
        return path;
      }
    } else if (relativePath !== "") {
      return resolveProjectPath(ref);
    }
    throw new Error("Rejected path");
  }

  /** A document whose folder is gone is as missing as one that is gone itself. */
  async function atDocument<T>(
    ref: ProjectFileRef,
    { toWrite = false, missing = "" },
    task: (path: string, ownPath: string) => Promise<T>,
  ): Promise<T> {
    try {
      const ownPath = await documentPath(ref, { toWrite });
      return await atPinnedPath(ownPath, (path) => task(path, ownPath));
    } catch (error) {
      throw isMissing(error) ? new Error(missing) : error;
    }
  }

  function readDocument(ref: ProjectFileRef, maxBytes: number): Promise<Buffer> {
    return atDocument(ref, { missing: "Rejected path" }, async (path) => {
      const stats = await statDocument(path);
      if (!stats) throw new Error("Rejected path");
      // Looked at first, and again afterwards: the file may be growing.
      const bytes = stats.size > maxBytes ? undefined : await readFile(path, READ_PLAIN_FILE);
      if (!bytes || bytes.length > maxBytes) {
        const isText = maxBytes === DOCUMENT_BYTE_LIMIT;
        throw new Error(DOCUMENT_REFUSALS[isText ? "tooLargeToOpen" : "tooLargeToPreview"]);
      }
      return bytes;
    });
  }

  async function openDocument(ref: ProjectFileRef): Promise<OpenedDocument> {
    const bytes = await readDocument(ref, DOCUMENT_BYTE_LIMIT);
    return { ...decodeDocumentText(bytes), byteLength: bytes.length, revision: revisionOf(bytes) };
  }

  async function openDocumentForEditor(ref: ProjectFileRef): Promise<OpenedDocument> {
    // A file outside the projects goes by its grant alone, so its name stands only in its path.
    const relativePath = ref.relativePath || basename(grants.resolve(ref.rootId) ?? "");
    const kind = previewKindFromFilename(relativePath);
    if (!kind && !isUnsupportedMedia(relativePath)) return openDocument(ref);
    if (!createPreviewSession && kind === "html") return openDocument(ref);
    if (!createPreviewSession || !kind) throw new Error(DOCUMENT_REFUSALS.noPreview);

    if (kind !== "html") {
      const session = await createPreviewSession({ rootId: ref.rootId, relativePath });
      const { revision, byteLength } = session;
      const preview = previewOf(session);
      return { text: "", newline: "lf", bom: false, revision, byteLength, preview };
    }
    const bytes = await readDocument(ref, PREVIEW_HTML_BYTE_LIMIT);
    const decoded = decodeDocumentText(bytes, { lenient: true });
    const session = await createPreviewSession({ rootId: ref.rootId, relativePath });
    // Revision and length of the text: the file may have changed since it was read.
    const stored = { revision: revisionOf(bytes), byteLength: bytes.length };
    return { ...decoded, ...stored, preview: previewOf(session) };
  }

  function saveDocument(
    request: DocumentSaveRequest,
    onWritten?: (path: string, state: BigIntStats) => void,
  ): Promise<DocumentSaved> {
    const { missing } = DOCUMENT_REFUSALS;
    return atDocument(request, { toWrite: true, missing }, async (path, ownPath) => {
      const before = await statDocument(path);
      if (!before && request.revision !== EMPTY_FILE_REVISION) throw new Error(missing);
      if (before) {
        // Nothing that large was ever opened, so it needs no reading to know that it is another.
        const isOther = before.size > PREVIEW_HTML_BYTE_LIMIT;
        const bytes = isOther ? undefined : await readFile(path, READ_PLAIN_FILE);
        if (!bytes || revisionOf(bytes) !== request.revision) {
          throw new Error(DOCUMENT_REFUSALS.changed);
        }
        // The text came from a lenient reading: written back, it would destroy every such letter.
        decodeDocumentText(bytes);
      }
      return write(path, request, before, (state) => onWritten?.(ownPath, state));
    });
  }

  /** Replaces whatever is there, for a user who was asked. */
  function overwriteDocument(
    request: Omit<DocumentSaveRequest, "revision">,
  ): Promise<DocumentSaved> {
    const { missing } = DOCUMENT_REFUSALS;
    return atDocument(request, { toWrite: true, missing }, async (path) =>
      write(path, request, await statDocument(path)),
    );
  }

  async function write(
    path: string,
    { text, newline, bom }: Omit<DocumentSaveRequest, "revision">,
    before: BigIntStats | undefined,
    onWritten?: (state: BigIntStats) => void,
  ) {
    const bytes = encodeDocumentText(text, newline, bom);
    if (bytes.length > DOCUMENT_BYTE_LIMIT) throw new Error(DOCUMENT_REFUSALS.tooLargeToSave);
    const written = await replaceDocument(path, bytes, before).catch(tellIfProtected);
    onWritten?.(written);
    return { byteLength: bytes.length, revision: revisionOf(bytes) };
  }

  async function documentPathAction(
    request: DocumentPathActionRequest,
    copy: (path: string) => Promise<void>,
    reveal: (path: string) => Promise<void>,
  ): Promise<DocumentPathActionResult> {
    const path = await documentPath(request);
    const present = await stat(path).then(
      (stats) => stats.isFile(),
      () => false,
    );
    if (request.action === "copy-path") await copy(path);
    else if (present) await reveal(path);
    return { status: present ? "done" : "missing" };
  }

  return {
    documentPath,
    openDocument,
    openDocumentForEditor,
    saveDocument,
    overwriteDocument,
    documentPathAction,
  };
}

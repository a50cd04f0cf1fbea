import { randomUUID } from "node:crypto";
import { type FileHandle, open } from "node:fs/promises";
import { atPinnedPath, READ_PLAIN_FILE } from "../../base/pinned-folder";
import { DOCUMENT_REFUSALS, type DocumentPreview } from "../../common/documents";
import { previewExtension, previewKindFromFilename } from "../../common/preview-kind";
import { fileKey, type ProjectFileRef } from "../../common/projects";
import { revisionOf } from "../projects/document-text";
import { isMissing } from "../projects/root-jail";
import { detectPreviewKind } from "./preview-media";
import { clampPreviewZoom } from "./preview-zoom";

/** One file of a project, or one that the user picked, while the editor shows it. */
export interface PreviewSession extends ProjectFileRef {
  readonly sessionId: string;
  readonly kind: DocumentPreview["kind"];
  /** SHA-256 of the bytes that were there when it was opened. */
  readonly revision: string;
  readonly byteLength: number;
  /** Of the document itself, for the view alone. */
  readonly entryUrl: string;
}

const HTML_BYTE_LIMIT = 8 * 1024 * 1024;
const MEDIA_BYTE_LIMIT = 32 * 1024 * 1024;

/** Of each file that is served in such a session, whatever it is. */
export function previewByteLimit(kind: PreviewSession["kind"]): number {
  return kind === "html" ? HTML_BYTE_LIMIT : MEDIA_BYTE_LIMIT;
}

export type PreviewSessions = ReturnType<typeof createPreviewSessions>;

/** Where a document lies now: asked for each look at it. */
type DocumentPath = (ref: ProjectFileRef) => Promise<string>;

/** The documents that are shown as what they are: pages, pictures, sound, film and PDF. */
export function createPreviewSessions(documentPath: DocumentPath) {
  const sessions = new Map<string, PreviewSession>();
  /** A document that is opened again has the zoom that it was left with. */
  const zooms = new Map<string, number>();

  /** Hands over the plain file that stands there now. */
  async function withFile<T>(
    ref: ProjectFileRef,
    use: (file: FileHandle, size: number) => Promise<T>,
  ) {
    return atPinnedPath(await documentPath(ref), (path) => usePlainFile(path, use));
  }

  return {
    withFile,
    async create({ rootId, relativePath }: ProjectFileRef): Promise<PreviewSession> {
      const kind = previewKindFromFilename(relativePath);
      if (!kind) throw new Error("Unsupported preview file");
      const bytes = await withFile({ rootId, relativePath }, async (file, size) => {
        // An empty page is one that is about to be written.
        if (size === 0 && kind !== "html") throw new Error("Rejected path");
        const limit = previewByteLimit(kind);
        const content = size > limit ? undefined : await file.readFile();
        if (!content || content.length > limit)
          throw new Error(DOCUMENT_REFUSALS.tooLargeToPreview);
        return content;
      }).catch((error) => {
        throw isMissing(error) ? new Error("Rejected path") : error;
      });
      if (kind !== "html" && detectPreviewKind(bytes, previewExtension(relativePath)) !== kind) {
        throw new Error(DOCUMENT_REFUSALS.brokenMedia);
      }
      const sessionId = randomUUID();
      const pieces = relativePath.split("/").map(encodeURIComponent);
      const session = {
        sessionId,
        rootId,
        relativePath,
        kind,
        revision: revisionOf(bytes),
        byteLength: bytes.length,
        entryUrl: `vantor-preview://session/${sessionId}/doc/${pieces.join("/")}`,
      };
      sessions.set(session.sessionId, session);
      return session;
    },
    find: (sessionId: string): PreviewSession | undefined => sessions.get(sessionId),
    end: (sessionId: string): void => void sessions.delete(sessionId),
    zoomOf: (session: PreviewSession): number => zooms.get(fileKey(session)) ?? 1,
    /** Answers the zoom that it has from now on. */
    setZoom(session: PreviewSession, zoom: number): number {
      const clamped = clampPreviewZoom(zoom);
      zooms.set(fileKey(session), clamped);
      return clamped;
    },
  };
}

async function usePlainFile<T>(path: string, use: (file: FileHandle, size: number) => Promise<T>) {
  const file = await open(path, READ_PLAIN_FILE.flag);
  try {
    const stats = await file.stat();
    if (!stats.isFile()) throw new Error("Rejected path");
    return await use(file, stats.size);
  } finally {
    await file.close();
  }
}

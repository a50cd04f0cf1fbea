import {
  type DocumentPreview,
  FILE_GRANT_RELATIVE_PATH,
  type NewlineStyle,
  type OpenedDocument,
  UNTITLED_DOCUMENT_ROOT_ID,
} from "../../common/documents";
import type { ProjectFileRef } from "../../common/projects";
import { createDocumentState, type DocumentState, isSameText } from "./document-state";

export interface DocumentIdentity extends ProjectFileRef {
  /** The tab's label. */
  name: string;
}

/** A document in the editor and how it relates to its file. */
export interface DocumentSession {
  identity: DocumentIdentity;
  /** As the file was last read or written. */
  baseline: DocumentState;
  current: DocumentState;
  /** Of the file's bytes as they were last read or written. */
  revision: string;
  newline: NewlineStyle;
  bom: boolean;
  /** The file as the page, picture, sound, film or PDF that it is. */
  filePreview?: DocumentPreview;
}

export function sessionFromOpen(
  identity: DocumentIdentity,
  { text, revision, newline, bom, preview }: Omit<OpenedDocument, "byteLength">,
): DocumentSession {
  const opened = createDocumentState(text, newline);
  const texts = { baseline: opened, current: opened };
  return { identity, ...texts, revision, newline, bom, filePreview: preview };
}

export function withCurrent(session: DocumentSession, current: DocumentState): DocumentSession {
  return { ...session, current };
}

/** `sent` is what the file now holds. The user may have gone on typing meanwhile. */
export function sessionAfterSave(
  session: DocumentSession,
  sent: DocumentState,
  revision: string,
): DocumentSession {
  return { ...session, baseline: sent, revision };
}

export function isDirty({ baseline, current }: DocumentSession): boolean {
  return baseline !== current && !isSameText(baseline, current);
}

const UNTITLED_PATH = /^untitled-(\d+)$/i;

export function isUntitled({ rootId }: ProjectFileRef): boolean {
  return rootId === UNTITLED_DOCUMENT_ROOT_ID;
}

export function untitledIdentity(number: number): DocumentIdentity {
  return {
    rootId: UNTITLED_DOCUMENT_ROOT_ID,
    relativePath: `untitled-${number}`,
    name: `Untitled-${number}`,
  };
}

/** The lowest number that no open untitled document has. */
export function nextUntitledNumber(open: readonly ProjectFileRef[]): number {
  const used = new Set(
    open
      .filter(isUntitled)
      .map(({ relativePath }) => Number(UNTITLED_PATH.exec(relativePath)?.[1])),
  );
  let number = 1;
  while (used.has(number)) number += 1;
  return number;
}

/** A single file outside every project. */
export function isGrantedFile({ relativePath }: ProjectFileRef): boolean {
  return relativePath === FILE_GRANT_RELATIVE_PATH;
}

export function isSameRef(one: ProjectFileRef, other: ProjectFileRef): boolean {
  return one.rootId === other.rootId && one.relativePath === other.relativePath;
}

export function fileNameOf(relativePath: string): string {
  return relativePath.slice(relativePath.lastIndexOf("/") + 1);
}

import type { ProjectFileRef } from "./projects";

/** Documents that were never saved live in the page alone, under this root. */
export const UNTITLED_DOCUMENT_ROOT_ID = "00000000-0000-4000-8000-000000000001";

/** The path of a granted file below its grant. */
export const FILE_GRANT_RELATIVE_PATH = "";

/** The largest file that opens as text and the largest text that can be saved. */
export const DOCUMENT_BYTE_LIMIT = 2 * 1024 * 1024;

/** In characters: language servers are told of no longer text. */
export const DOCUMENT_CHANGE_LIMIT = 1024 * 1024;

/** The revision of no bytes at all: a new document is based on it. */
export const EMPTY_FILE_REVISION =
  "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";

/** Why a document can't be opened, shown or saved. The page has a text of its own for each. */
export const DOCUMENT_REFUSALS = {
  /** Since it was read; the editor then offers to read it again. */
  changed: "File changed on disk",
  missing: "File no longer exists on disk",
  openElsewhere: "File is already open",
  /** Its own rights or its folder's keep this user from writing it. */
  writeProtected: "File is write-protected",
  tooLargeToOpen: "File is larger than 2 MiB",
  tooLargeToSave: "Text is larger than 2 MiB",
  tooLargeToPreview: "Preview file is too large",
  noText: "Binary or unsupported file",
  otherEncoding: "Not valid UTF-8",
  noPreview: "Unsupported preview format",
  brokenMedia: "Malformed or unsupported preview media",
} as const;
export type DocumentRefusal = keyof typeof DOCUMENT_REFUSALS;

export const OPEN_TAB_CAP = 64;

export const NEWLINE_STYLES = ["lf", "crlf", "mixed"] as const;
export type NewlineStyle = (typeof NEWLINE_STYLES)[number];

export interface DocumentPreview {
  kind: "html" | "image" | "video" | "audio" | "pdf";
  sessionId: string;
  entryUrl: string;
}

export interface OpenedDocument {
  /** Without the byte-order mark. Empty for previews that have no text. */
  text: string;
  /** Of the file as it is stored. */
  byteLength: number;
  /** SHA-256 of the file's bytes, in hexadecimal. */
  revision: string;
  newline: NewlineStyle;
  bom: boolean;
  preview?: DocumentPreview;
}

export interface DocumentSaveRequest extends ProjectFileRef {
  text: string;
  /** Of the bytes that the text is based on: a file that has others by now is left alone. */
  revision: string;
  newline: NewlineStyle;
  bom: boolean;
}

export interface DocumentSaved {
  byteLength: number;
  revision: string;
}

export interface DocumentSaveAsRequest extends DocumentSaveRequest {
  suggestedName: string;
  /** The other tabs that hold writable files. */
  openTabs: ProjectFileRef[];
}

export type DocumentSaveAsResult =
  { cancelled: true } | ({ cancelled: false; name: string } & ProjectFileRef & DocumentSaved);

export type DocumentPickResult =
  { cancelled: true } | ({ cancelled: false; name: string } & ProjectFileRef & OpenedDocument);

export interface DocumentLinkRequest {
  rootId: string;
  fromRelativePath: string;
  href: string;
}

/** An external link has been opened by the main process already. */
export type DocumentLinkResult =
  { kind: "external" } | { kind: "document"; relativePath: string; document: OpenedDocument };

export interface DocumentPathActionRequest extends ProjectFileRef {
  action: "copy-path" | "reveal";
}

export interface DocumentPathActionResult {
  status: "done" | "missing";
}

export interface DocumentChange extends ProjectFileRef {
  text: string;
}

import type { LspStatusEvent } from "../../common/language-services";
import { type LanguageSlotId, languageForPath } from "../../common/language-slots";
import { fileKey, type ProjectFileRef } from "../../common/projects";
import type { DocumentFollower } from "../projects/open-documents";
import type { DiagnosticsStore } from "./diagnostics-store";
import { documentUri, type LanguageRoot } from "./language-locations";
import type { LanguageServer, SlotStart } from "./server-slot";

/** Of each language. A server keeps all of them in its memory. */
const MAX_DOCUMENTS = 32;

/** A document that is open in the editor and has a language server, or could have one. */
export interface TrackedDocument extends ProjectFileRef {
  readonly slot: LanguageSlotId;
  readonly languageId: string;
  text: string;
  version: number;
  /** The slot's present server has it open. */
  sent: boolean;
  /** It was saved while no server had it open. */
  pendingSave: boolean;
  /** Grows with each use of any document. */
  lastUse: number;
}

interface LanguageDocumentsInput {
  diagnostics: Pick<DiagnosticsStore, "clearFile" | "clearSlot" | "repeat">;
  /** Servers know only files in projects. */
  isInProject(ref: ProjectFileRef): boolean;
  ready(slot: LanguageSlotId): LanguageServer | undefined;
  start(start: SlotStart): Promise<void>;
  onStatus(event: LspStatusEvent): void;
}

export type LanguageDocuments = ReturnType<typeof createLanguageDocuments>;

/** Keeps each server in step with the documents of its language that are open in the editor. */
export function createLanguageDocuments(input: LanguageDocumentsInput) {
  const { diagnostics, isInProject, ready, start, onStatus } = input;
  const documents = new Map<string, TrackedDocument>();
  let uses = 0;
  const ofSlot = (slot: LanguageSlotId) =>
    [...documents.values()].filter((document) => document.slot === slot);

  /** False for what the server can't be told. It is not to answer from a text that has changed. */
  function tell(server: LanguageServer, document: TrackedDocument, method: string, more: object) {
    const uri = documentUri(server.roots, document);
    if (uri === undefined) return false;
    const { textDocument, ...params } = { textDocument: {}, ...more };
    const message = { textDocument: { uri, ...textDocument }, ...params };
    if (server.connection.notify(`textDocument/${method}`, message)) return true;
    const text = "Document is too large for the language server";
    onStatus({ state: "error", message: text, slot: server.slot });
    return false;
  }

  function open(server: LanguageServer, document: TrackedDocument) {
    const { languageId, version, text } = document;
    document.sent = tell(server, document, "didOpen", {
      textDocument: { languageId, version, text },
    });
    if (!document.sent || !document.pendingSave) return;
    document.pendingSave = false;
    tell(server, document, "didSave", {});
  }

  function change(document: TrackedDocument, text: string) {
    if (document.text === text) return;
    document.text = text;
    const server = ready(document.slot);
    if (!server) return;
    // It was too large before.
    if (!document.sent) return open(server, document);
    document.version += 1;
    const { version } = document;
    const isTold = tell(server, document, "didChange", {
      textDocument: { version },
      contentChanges: [{ text }],
    });
    if (isTold) return;
    tell(server, document, "didClose", {});
    document.sent = false;
  }

  /** Tells the server of a document, which may have had to make room before. */
  function use(ref: ProjectFileRef, text: string) {
    uses += 1;
    const known = documents.get(fileKey(ref));
    if (known) {
      known.lastUse = uses;
      return change(known, text);
    }
    const language = languageForPath(ref.relativePath);
    if (!language || !isInProject(ref)) return;
    const { slot } = language;
    makeRoom(slot);
    const { rootId, relativePath } = ref;
    const document: TrackedDocument = {
      rootId,
      relativePath,
      ...language,
      text,
      version: 1,
      sent: false,
      pendingSave: false,
      lastUse: uses,
    };
    documents.set(fileKey(ref), document);
    const server = ready(slot);
    if (server) open(server, document);
    // The user learns from the slot's status why there is none.
    else start({ slot, projectId: rootId, manual: false }).catch(() => undefined);
  }

  /** The document that was unused longest is closed for the server alone. */
  function makeRoom(slot: LanguageSlotId) {
    const others = ofSlot(slot);
    if (others.length < MAX_DOCUMENTS) return;
    close(others.reduce((oldest, each) => (each.lastUse < oldest.lastUse ? each : oldest)));
  }

  function close(document: TrackedDocument) {
    documents.delete(fileKey(document));
    diagnostics.clearFile(document);
    const server = ready(document.slot);
    if (server && document.sent) tell(server, document, "didClose", {});
  }

  const follower: DocumentFollower = {
    opened(ref, text) {
      if (documents.has(fileKey(ref))) diagnostics.repeat(ref);
      use(ref, text);
    },
    changed: use,
    saved(ref) {
      const document = documents.get(fileKey(ref));
      if (!document) return;
      const server = ready(document.slot);
      if (server && document.sent) tell(server, document, "didSave", {});
      else document.pendingSave = true;
    },
    closed(ref) {
      const document = documents.get(fileKey(ref));
      if (document) close(document);
      else diagnostics.clearFile(ref);
    },
  };

  return {
    follower,
    /** A server has started: it gets everything that waits for it. */
    openAll(server: LanguageServer): void {
      for (const document of ofSlot(server.slot)) if (!document.sent) open(server, document);
    },
    /** The slot's server is gone, and what it said with it. */
    lost(slot: LanguageSlotId): void {
      for (const document of ofSlot(slot)) document.sent = false;
      diagnostics.clearSlot(slot);
    },
    /** Where a server can be asked about a document; nothing before it has it open. */
    find(ref: ProjectFileRef) {
      const document = documents.get(fileKey(ref));
      const server = document?.sent ? ready(document.slot) : undefined;
      const uri = server && documentUri(server.roots, ref);
      return document && server && uri ? { document, server, uri } : undefined;
    },
    /** The project of the first open document of a slot. */
    projectInUse: (slot: LanguageSlotId, roots: readonly LanguageRoot[]) =>
      ofSlot(slot).find(({ rootId }) => roots.some(({ id }) => id === rootId))?.rootId,
  };
}

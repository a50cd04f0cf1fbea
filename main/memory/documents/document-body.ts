import { isAbsolute } from "node:path";
import {
  endsWithPath,
  isSameProject,
  type MemoryOpenRequest,
  memoryObjectId,
} from "../../../common/memory-documents";
import type { LocalMemory } from "../engine/local-memory";
import type { ScannedMemoryDocument } from "./document-scan";
import { readDocumentStart } from "./document-start";
import type { MemorySource } from "./memory-sources";

/** Larger documents are shown up to here. */
export const BODY_CAP = 256 * 1024;

export type DocumentName = Omit<MemoryOpenRequest, "origin">;

type IndexedDocument = Pick<MemorySource, "path" | "place" | "workspace">;

interface DocumentBodyInput {
  scanMemoryDocuments(): Promise<ScannedMemoryDocument[]>;
  /** Fails while there is no engine. */
  localMemory(): Promise<Pick<LocalMemory, "get">>;
  /** What the engine's index holds. */
  indexedSources(): Promise<IndexedDocument[]>;
}

/** Reads what the memory page lists: from the disk where it lies there, else from the index. */
export function createDocumentBodies(input: DocumentBodyInput) {
  const { scanMemoryDocuments, localMemory, indexedSources } = input;

  /** The index has names of its own for documents that lay on the disk when they were listed. */
  async function nameInIndex({ id, sourcePath: path, workspace }: DocumentName) {
    if (!isAbsolute(path)) return { path, workspace };
    const archived = (await indexedSources()).find(({ place }) => memoryObjectId(place) === id);
    return archived ?? { path, workspace };
  }

  return async function readMemoryBody(request: DocumentName): Promise<string | null> {
    const { id, sourcePath, project } = request;
    if (id === "" || id.startsWith("shared:")) return null;
    const document = findDocument(await scanMemoryDocuments(), request);
    if (document) return readCapped(document.path);
    if (sourcePath === "") return null;
    try {
      const memory = await localMemory();
      const { path, workspace } = await nameInIndex(request);
      const answer = await memory.get(path, project, workspace);
      const body = answer.ok ? answer.document?.body : undefined;
      return typeof body === "string" ? body : null;
    } catch {
      return null;
    }
  };
}

/** Nodes of the graph know only a path, which begins somewhere below the document's root. */
function findDocument(
  documents: readonly ScannedMemoryDocument[],
  { id, sourcePath, pathHint, project }: DocumentName,
): ScannedMemoryDocument | undefined {
  const known = documents.find(({ path }) => memoryObjectId(path) === id);
  if (known || !id.startsWith("graph:")) return known;
  const hint = sourcePath || pathHint;
  return documents.find(
    ({ path, project: own }) =>
      endsWithPath(path, hint) && (project === "" || isSameProject(own, project)),
  );
}

/** Empty for a document that vanished, or that something else has taken the place of. */
async function readCapped(path: string): Promise<string> {
  try {
    const { text, isWhole } = await readDocumentStart(path, BODY_CAP);
    return isWhole ? text : `${text}\n\n…`;
  } catch {
    return "";
  }
}

import type { OpenedDocument } from "./documents";

/** A read-only reference folder beside the projects. */
export interface KnowledgeSummary {
  id: string;
  name: string;
  agentVisible: boolean;
}

/** Names an entry inside a knowledge folder; an empty path is the folder itself. */
export interface KnowledgeFileRef {
  id: string;
  relativePath: string;
}

/** The open file goes by `rootId` and `relativePath` from then on, as any other document. */
export interface KnowledgeOpenResult {
  rootId: string;
  relativePath: string;
  name: string;
  document: OpenedDocument;
}

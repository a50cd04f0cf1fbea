/**
 * Names a file by its root and the slash path below it. The root is a project or, for a single
 * file outside every project, a file grant. An empty path is the root itself.
 */
export interface ProjectFileRef {
  rootId: string;
  relativePath: string;
}

/** A text that no other file has, for maps and sets. */
export const fileKey = ({ rootId, relativePath }: ProjectFileRef) => `${rootId}\0${relativePath}`;

/** One registered project folder as the page sees it. The first of a list is the primary one. */
export interface ProjectSummary {
  id: string;
  name: string;
  visible: boolean;
  /** From the project's own metadata file, else the folder's name. */
  logicalProjectId: string;
  /** The folder has a valid metadata file. */
  hasRegistry: boolean;
  /** What is wrong with this one project; the others are not affected. */
  registryError: string | null;
  rootMissing?: true;
}

export interface ProjectListingEntry {
  name: string;
  /** Links count as what they point to. */
  directory: boolean;
}

export interface FileCreateRequest {
  rootId: string;
  parentRelativePath: string;
  name: string;
  directory: boolean;
}

export interface FileRenameRequest {
  rootId: string;
  relativePath: string;
  newName: string;
}

export interface MarkdownImageRequest {
  rootId: string;
  documentPath: string;
  /** The image reference exactly as the document has it. */
  target: string;
}

export type MarkdownImageResult = { available: true; dataUrl: string } | { available: false };

import type { ProjectFileRef } from "./projects";

export interface QuickOpenRequest {
  query: string;
  /** The editor's open tabs, in their order. */
  open: ProjectFileRef[];
  /** The files that were opened last, the latest first. */
  recent: ProjectFileRef[];
}

export interface QuickOpenEntry extends ProjectFileRef {
  /** The name of the project's folder. */
  rootLabel: string;
}

export interface QuickOpenResult {
  hits: QuickOpenEntry[];
}

/** Files with two dots in a row anywhere in their path are never listed, and asking for one is refused. */
export function isQuickOpenPath(relativePath: string): boolean {
  return (
    relativePath !== "" &&
    relativePath.length <= 4096 &&
    !/^[/\\]/.test(relativePath) &&
    !relativePath.includes("..") &&
    !relativePath.includes("\0")
  );
}

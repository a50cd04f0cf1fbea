/** What is kept of the symbols in the files that were opened in the editor. */
export interface WorkspaceIntelView {
  /** Of the focused project. */
  symbolCount: number;
  fileCount: number;
  /** Stands for the set of registered projects; null when none can be found. */
  hash: string | null;
  lastRebuild: string | null;
  storePath: string | null;
}

export interface SymbolHit {
  path: string;
  name: string;
  kind: string;
  /** The first is 1. */
  line: number;
  container: string;
}

export interface SymbolQueryResult {
  /** The focused project. */
  projectId: string | null;
  symbols: SymbolHit[];
}

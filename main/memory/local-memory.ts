/** What the engine answered for one workspace. */
export interface LibraryWorkspaceRow {
  workspace_root: string;
  ok: boolean;
  result?: Record<string, unknown>;
  /** Why not. */
  message?: string;
}

/** The answers of all workspaces that were asked. Agents get it as it is. */
export interface LibraryResult {
  ok: boolean;
  operation: string;
  workspaces: LibraryWorkspaceRow[];
  /** What went wrong in the workspaces that failed. */
  message: string;
}

/** The memory engine's index, over the workspaces that it was given. */
export interface LocalMemory {
  get(
    path: string,
    project: string,
  ): Promise<LibraryResult & { document?: Record<string, unknown> }>;
  /** Each row's `result` holds `hits`. Only workspaces that name the project are asked. */
  documents(project: string): Promise<LibraryResult>;
  /** Each row's `result` holds `projects`. */
  projects(): Promise<LibraryResult>;
}

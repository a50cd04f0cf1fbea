/**
 * The variables by which Vantor tells the tool server that an agent starts what the turn may use.
 * Each socket comes with a token. The switches are "1".
 */
export interface WorkspaceServerEnvironment {
  /** A JSON list of folders. */
  VANTOR_WORKSPACE_ROOTS?: string;
  /** A JSON list of folders whose files can be read, and that no search goes through. */
  VANTOR_WORKSPACE_READABLE?: string;
  /** A JSON list of folders from which files can be named too, when they may be read. */
  VANTOR_WORKSPACE_NAMED_FROM?: string;
  /** A JSON list of the user's protected path patterns. Left out while the safeguard is off. */
  VANTOR_WORKSPACE_SAFEGUARD?: string;
  /** `MoveContext` as JSON. */
  VANTOR_WORKSPACE_MOVE?: string;
  /** `ExternalWriteContext` as JSON. */
  VANTOR_WORKSPACE_EXTERNAL_WRITE?: string;
  VANTOR_MEMORY_SOCKET?: string;
  VANTOR_MEMORY_TOKEN?: string;
  VANTOR_BROWSER_SOCKET?: string;
  VANTOR_BROWSER_TOKEN?: string;
  /** `BrowserTurn` as JSON. */
  VANTOR_BROWSER_TURN?: string;
  VANTOR_BROWSER_CONTROL?: string;
  VANTOR_BROKER_SOCKET?: string;
  VANTOR_BROKER_TOKEN?: string;
  VANTOR_BROKER_SSH?: string;
  VANTOR_BROKER_QUERY?: string;
}

export interface ExternalWriteContext {
  conversationId: string;
  jobId: string;
}

export interface MoveContext extends ExternalWriteContext {
  writableRoots: string[];
}

export interface BrowserTurn {
  conversationId: string;
  jobId?: string;
}

/** What the page shows of the Claude account. */
export interface ClaudeAccountConnection {
  id: "claude";
  /** The `claude` command line was found. */
  installed: boolean;
  connected: boolean;
  /** A sign-in in the browser is under way. */
  pending: boolean;
  selected: boolean;
  stateLabel: string;
  authLabel: string;
  detail: string;
}

export interface CursorModel {
  id: string;
  label: string;
  family: string;
  enabled: boolean;
}

export interface CursorFamily {
  id: string;
  label: string;
  modelCount: number;
  /** All of its models are enabled. */
  enabled: boolean;
}

/** What the page shows of the Cursor account. */
export interface CursorConnection {
  id: "cursor";
  /** A working `cursor-agent` was found. */
  installed: boolean;
  connected: boolean;
  /** A sign-in in the browser is under way. */
  pending: boolean;
  selected: boolean;
  stateLabel: string;
  authLabel: string;
  detail: string;
  note: string;
  cliPath: string | null;
  models: CursorModel[];
  /** In the order in which the models name them first. */
  families: CursorFamily[];
  selectedModel: string | null;
}

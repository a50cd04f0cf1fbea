/** A command-line tool that Vantor drives or works beside, as it was found on this machine. */
export interface ToolRow {
  id: string;
  name: string;
  /** Empty when it was not found; so are the versions when they are not known. */
  path: string;
  installed: string;
  latest: string;
  status: "Unavailable" | "Unknown" | "Observed";
  update: "Not checked" | "Up to date" | "Update available" | "Unknown";
  /** The address of its guidance. */
  updateInstructions: string;
  /** It can update itself. */
  canUpdate: boolean;
  note: string;
}

export interface ToolInventorySnapshot {
  checkedAt: string;
  /** The latest versions were looked up for it. */
  remote: boolean;
  tools: ToolRow[];
}

export interface ToolUpdateResult {
  launched: true;
  message: string;
  snapshot: ToolInventorySnapshot;
}

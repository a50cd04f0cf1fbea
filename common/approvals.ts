export type ApprovalOutcome = "allow" | "block" | "timed_out" | "cancelled";

/** The arguments of a tool call as the user sees them. */
export interface ShownArguments {
  text: string;
  /** How many characters were cut from the text. */
  omitted: number;
}

/** A question to the user about one action of an agent's tool. */
export interface ApprovalCard {
  approvalId: string;
  /** Empty: belongs to no job. */
  jobId: string;
  /** Empty: belongs to no conversation. */
  conversationId: string;
  /** What asks: an action of the security policy, or a tool. */
  capability: string;
  /** Where the action goes: "#alias", "workspace", a web site, "browser" or nothing. */
  connection: string;
  actionClass: string;
  toolName?: string;
  preview: string;
  arguments?: ShownArguments;
  /** The answer may count for the rest of the job. */
  jobScopeAvailable: boolean;
  /** The answer can only ever count for this one call. */
  perCall?: true;
  /** The tool still waits. Otherwise the answer counts for its next identical request. */
  waiting: boolean;
  createdMs: number;
}

export interface ApprovalDecision {
  approvalId: string;
  allow: boolean;
  applyToJob: boolean;
}

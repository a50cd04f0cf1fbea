import type { PolicyDecision } from "./settings";

/** A shell as everybody but the terminals themselves sees it: never with its program. */
export interface TerminalProfile {
  id: string;
  name: string;
  enabled: boolean;
  /** Its own, or else the default. */
  agentPolicy: PolicyDecision;
  /** It has a policy of its own. */
  policyExplicit: boolean;
  isDefault: boolean;
}

export interface TerminalProfileCatalog {
  defaultAgentPolicy: PolicyDecision;
  /** Null when no profile is enabled. */
  defaultProfileId: string | null;
  profiles: TerminalProfile[];
}

/** `exited`: the shell ended by itself. */
export type TerminalState = "ready" | "exited" | "closed";

export interface TerminalSize {
  cols: number;
  rows: number;
}

/** What the system and the stores take. */
export const TERMINAL_SIZE = { minCols: 2, maxCols: 500, minRows: 1, maxRows: 200 } as const;

/** The most that one write carries, in characters. */
export const MAX_TERMINAL_WRITE = 65_536;

/** The most that a selection for a review may have, in bytes. */
export const TERMINAL_REVIEW_MAX_INPUT_BYTES = 64 * 1024;

export interface TerminalSessionView extends TerminalSize {
  id: string;
  name: string;
  profileId: string;
  /** Null in the home folder. */
  rootId: string | null;
  state: TerminalState;
}

export type TerminalEvent =
  | { kind: "data"; sessionId: string; data: string }
  | { kind: "exit"; sessionId: string; exitCode: number }
  | { kind: "closed"; sessionId: string };

interface StoredTerminal {
  profileName: string;
  createdAt: string;
  lastActivityAt: string;
  transcriptBytes: number;
}

export type TerminalDetails = TerminalSessionView & StoredTerminal;

export interface TerminalHistoryItem extends StoredTerminal {
  sessionId: string;
  name: string;
  state: TerminalState;
  rootId: string | null;
}

export interface TerminalTranscriptView {
  sessionId: string;
  name: string;
  state: TerminalState;
  createdAt: string;
  lastActivityAt: string;
  text: string;
  /** Older output was left out. */
  truncated: boolean;
}

/** A terminal's output as a prompt that the user may send to an agent. */
export interface TerminalReviewDraft {
  conversationId: string;
  rootId: string;
  text: string;
  truncated: boolean;
  /** Lines that looked like secrets were replaced. */
  redacted: boolean;
}

import type { LanguageSlot, LanguageSlotId } from "./language-slots";

/** Where a slot's server stands. "missing" and "invalid" ones can't be started. */
export type LanguageSlotState = "missing" | "stopped" | "invalid" | "starting" | "active" | "error";

export interface LanguageSlotStatus extends LanguageSlot {
  state: LanguageSlotState;
  /** The program that a start would run; empty when there is none. */
  path: string;
  /** A line for the user. */
  detail: string;
  /** The command that installs a server. Vantor never runs it. */
  installHint: string;
  /** The program that the user named in place of what is found; empty without one. */
  override: string;
}

export interface LanguageServicesSnapshot {
  /** Where servers are looked for on this system. */
  acquisition: string;
  slots: LanguageSlotStatus[];
}

export const OVERRIDE_LIMIT = 4096;

export interface LanguageOverrideRequest {
  projectId: string | null;
  slot: LanguageSlotId;
  /** As typed; blank removes it. */
  override: string;
}

/** What `lsp.json` keeps. No server is started by it. */
export interface LspConfig {
  languageId: string;
  executable: string;
  args: string[];
}

export interface LspStatusEvent {
  state: "running" | "stopped" | "error";
  /** Only of an error. */
  message?: string;
  /** Missing when all servers ended together. */
  slot?: LanguageSlotId;
}

/** May the server that a project brings along run? It came with the project's own packages. */
export interface ServerConsentQuestion {
  requestId: string;
  projectName: string;
  slot: LanguageSlotId;
}

export interface ServerConsentAnswer {
  requestId: string;
  /** Null when the user could not be asked. */
  allowed: boolean | null;
}

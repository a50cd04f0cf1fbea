/** Why the hosted memory can't be used. */
export type MemoryReason =
  | "project_unresolved"
  | "not_signed_in"
  | "service_unreachable"
  | "team_unavailable"
  | "request_failed";

/** How things stand with the memory of the focused project. */
export interface MemorySurface {
  /** A project is focused. */
  active: boolean;
  memoryMode: "team";
  memorySource: "TeamCorvendex";
  /** Empty while the hosted memory can be used. */
  memoryReason: MemoryReason | "";
  serviceLabel: "Connected" | "Degraded" | "Error" | "Offline";
  remoteOnline: boolean;
  canBrowseLocally: boolean;
  localDocumentCount: number;
  /** The engine's index holds documents. */
  hasLocalData: boolean;
  teamAuthRequired: boolean;
  /** Nobody has signed in yet, or has signed out again: no session has run out. */
  isSignedOut: boolean;
  /** A sentence on what is wrong with the hosted memory. */
  remoteDetail: string;
}

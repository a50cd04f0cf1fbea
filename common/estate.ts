type EstateGitState = "clean" | "dirty" | "Unavailable" | "Unknown";

export type EstateMemoryState =
  "Not configured" | "Needs unlock" | "Unavailable" | "Degraded" | "Connected" | "Local only";

export type EstateAccessState =
  "N/A" | "Unavailable" | "Access required" | "Not configured" | "Ready" | "Mixed";

export type EstateAttention =
  "Memory unavailable" | "Access unavailable" | "Environment not configured" | "-";

export interface EstateProjectEntry {
  projectId: string;
  displayName: string;
  repositoryRoots: string[];
  git: EstateGitState;
  gitAhead: number;
  gitBehind: number;
  build: "Not checked";
  memory: EstateMemoryState;
  access: EstateAccessState;
  /** False when the project's environments differ. */
  accessUniform: boolean;
  /** When the refresh began, ISO-8601 in UTC. */
  lastObservedAt: string;
  archetype: string;
  maintenance: string;
  maintenanceObservedAt: string;
  attention: EstateAttention;
  attentionCount: number;
  attentionDetail: string;
}

/** A refresh answers this as JSON text. */
export interface EstateSnapshot {
  complete: boolean;
  canceled: boolean;
  projects: EstateProjectEntry[];
}

export interface EstateActivation {
  ok: boolean;
  projectId: string;
  /** The project's folder; empty when there is no such project. */
  root: string;
}

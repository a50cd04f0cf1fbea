export const PROJECT_CAPABILITIES = ["read", "write"] as const;
export type ProjectCapability = (typeof PROJECT_CAPABILITIES)[number];

export const PROJECT_ACCESS_CHOICES = ["deny", "allow-once", "always-allow"] as const;
export type ProjectAccessChoice = (typeof PROJECT_ACCESS_CHOICES)[number];

/** One question to the user: may this turn read or write this project? */
export interface ProjectAccessPrompt {
  requestId: string;
  projectId: string;
  projectName: string;
  projectPath: string;
  capability: ProjectCapability;
  providerId: string;
  mode: string;
  /** "always-allow" may be chosen. */
  allowAlways: boolean;
}

/** "revoke-unsaved": no longer allowed, but it would be again after a start. */
export type StandingAccess = "always-allow" | "not-allowed" | "revoke-unsaved";

export interface ProjectAccessStatus {
  projectId: string;
  projectName: string;
  projectPath: string;
  read: StandingAccess;
  write: StandingAccess;
}

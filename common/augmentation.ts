export const JEV_MODELS = ["jev-latest", "jev-preview"] as const;
export type JevModel = (typeof JEV_MODELS)[number];

/** Kept and shown; no turn runs differently for it. */
export const JEV_MODES = ["observe", "assist"] as const;
export type JevMode = (typeof JEV_MODES)[number];

export const JEV_STATUSES = ["not_configured", "configured", "connected", "error"] as const;
type JevStatus = (typeof JEV_STATUSES)[number];

/** The settings of the decision service Jev. */
export interface JevSettings {
  enabled: boolean;
  /** The name of a global secret, or empty. The window has it with "@" in front. */
  credentialRef: string;
  model: JevModel;
  mode: JevMode;
  status: JevStatus;
  /** How the last call ended. */
  detail: string;
}

export interface JevSettingsView extends JevSettings {
  id: "jev";
  name: "Jev";
  /** Of the keyring. */
  unlocked: boolean;
  /** Without "@"; none while the keyring is locked. */
  credentialNames: string[];
  docsUrl: string;
}

export interface JevSavePatch {
  enabled?: boolean;
  credentialRef?: string;
  model?: string;
  mode?: string;
}

export type JevTestRequest = Required<Omit<JevSavePatch, "enabled">>;

export interface JevResult {
  ok: boolean;
  view: JevSettingsView;
  message: string | null;
}

/** The name of a secret as the keyring knows it, however it was typed. */
export function secretNameOf(reference: string): string {
  return reference.trim().replace(/^@/, "").trim();
}

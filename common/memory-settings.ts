export const MEMORY_MODES = ["local", "team"] as const;
export type MemoryMode = (typeof MEMORY_MODES)[number];

export interface MemorySettingsView {
  enabled: boolean;
  /** Whatever the file says. */
  mode: "team";
  accountAuthenticated: boolean;
  connectionStatus: string;
  connectionDetail: string;
  organizationName: string | null;
  /** Memory may be sent to model providers along with a prompt. */
  memoryAgentContext: boolean;
  apiEndpoint: string;
  memoryItem: string;
}

export interface MemorySettingsAnswer {
  ok: boolean;
  message: string;
  /** As they are after the change. */
  settings: MemorySettingsView;
}

export interface MemoryBinding {
  apiEndpoint: string;
  /** The name of the vault item that holds the key. */
  memoryItem: string;
}

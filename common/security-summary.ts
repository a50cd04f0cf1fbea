import type { ConnectionRecord } from "./connections";
import type { KeyringEntry, KeyringState } from "./keyring";

export interface SecretSummary extends KeyringEntry {
  /** Holds an SSH private key that can be used as it is. */
  sshKey: boolean;
  /** Aliases of the connections that log in with it. */
  connections: string[];
}

export interface AccessPath {
  kind: "project" | "knowledge";
  id: string;
  path: string;
}

export interface McpAccess {
  id: string;
  name: string;
  projectId: string | null;
  transport: string;
  /** The secret that holds its credential; null also while the keyring is locked. */
  tokenName: string | null;
}

/** What agents can reach. Secrets and connections are listed only while the keyring is unlocked. */
export interface SecuritySummary {
  keyring: "Unlocked" | "Locked";
  keyringState: KeyringState;
  keyPairs: number;
  ssh: number;
  database: number;
  connections: ConnectionRecord[];
  secrets: SecretSummary[];
  paths: AccessPath[];
  mcp: McpAccess[];
}

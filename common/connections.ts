interface SavedConnection {
  id: string;
  /** The name by which agents reach it. */
  alias: string;
  host: string;
  port: number;
  enabled: boolean;
}

/** Holds names of secrets, never a secret: the page may see it as it is. */
export interface SshConnectionRecord extends SavedConnection {
  kind: "ssh";
  user: string;
  privateKeyName: string;
  pinnedHostKey: string;
  permission: "deny" | "auto";
  /** Null: for every project. */
  projectId: string | null;
  /** The terminal profile whose policy governs its commands. */
  terminalProfileId: string | null;
}

export type QueryAuthority = "auto" | "ask" | "block";

export interface QueryPolicy {
  read: QueryAuthority;
  dataModification: QueryAuthority;
  schemaModification: QueryAuthority;
  administrative: QueryAuthority;
  unrestricted: boolean;
  allowMultipleStatements: boolean;
}

export interface ResultPolicy {
  maxRows: number;
  maxBytes: number;
  timeoutSeconds: number;
}

export interface DatabaseConnectionRecord extends SavedConnection {
  kind: "database";
  engine: "mysql" | "postgresql" | "sqlserver" | "mongodb";
  database: string;
  /** Names of the secrets that hold the login. */
  usernameRef: string;
  passwordRef: string;
  projectId: string;
  /** The SSH connection that its queries travel over. */
  sshConnectionId: string | null;
  queryPolicy: QueryPolicy;
  resultPolicy: ResultPolicy;
}

export type ConnectionRecord = SshConnectionRecord | DatabaseConnectionRecord;

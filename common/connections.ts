import { isString, wholeNumber } from "./checks";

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

/** What the page asks to save. Without an id it is a new connection. */
export type ConnectionSaveRequest = { id?: string } & (
  | Omit<SshConnectionRecord, "id">
  | (Omit<DatabaseConnectionRecord, "id"> & { credentialInput?: DatabaseCredentials })
);

/** Typed by the user. They go into the keyring, and the record names them. */
export interface DatabaseCredentials {
  username: string;
  password: string;
}

export interface ConnectionDeleteRequest {
  id: string;
  projectId: string;
}

export const CONNECTION_TEXTS = {
  alias: "Alias must start with a letter and use only letters, numbers, dashes, or underscores.",
  user: "Enter a valid SSH username.",
  privateKey: "Select an SSH private key from Keyring.",
  terminalProfile: "Select an enabled terminal profile with SSH access.",
  database: "Database name must use letters, numbers, dashes, or underscores.",
  route: "Select an enabled SSH connection from this project.",
  credentials: "Enter both the database username and password.",
};

/** The most of each that a result may be limited to. */
export const RESULT_LIMITS = { maxRows: 10_000, maxBytes: 8_388_608, timeoutSeconds: 300 } as const;

export const isAlias = matching(/^[A-Za-z][A-Za-z0-9_-]{0,63}$/);
export const isSshUser = matching(/^[A-Za-z0-9._-]{1,64}$/);
export const isDatabaseName = matching(/^[A-Za-z0-9_][A-Za-z0-9_-]{0,63}$/);

/** IPv6 addresses can't be given. */
export function isHost(value: unknown): value is string {
  return (
    isString(value) && /^[A-Za-z0-9][A-Za-z0-9.-]{0,253}$/.test(value) && !value.includes("..")
  );
}

export const isPort = wholeNumber(1, 65_535);

function matching(pattern: RegExp) {
  return (value: unknown): value is string => isString(value) && pattern.test(value);
}

/*
 * Defines what a valid connection is, for requests and for the saved file alike, and turns unknown
 * data into a typed record or into nothing. Each form is a table with one check per field. `pick`
 * runs such a table, which thus decides both what is valid and which fields survive. Beside this
 * stand the extra fields written for older readers and the search for keys that could hold a
 * secret.
 */
import {
  isBoolean,
  isPlainObject,
  isString,
  isUuid,
  oneOf,
  orNull,
  wholeNumber,
} from "../../common/checks";
import {
  type ConnectionRecord,
  type DatabaseConnectionRecord,
  isAlias,
  isDatabaseName,
  isHost,
  isPort,
  isSshUser,
  type QueryPolicy,
  RESULT_LIMITS,
  type ResultPolicy,
  type SshConnectionRecord,
} from "../../common/connections";
import { parseHostKey } from "../../common/host-key-line";
import { isSecretName } from "../../common/keyring";

/**
 * Asks for one matching check per field, so a field added to a record type won't compile until its
 * table has a check for it.
 */
type Checks<T> = { [K in keyof T]: (value: unknown) => value is T[K] };

const isAuthority = oneOf(["auto", "ask", "block"] as const);

const QUERY_POLICY: Checks<QueryPolicy> = {
  read: isAuthority,
  dataModification: isAuthority,
  schemaModification: isAuthority,
  administrative: isAuthority,
  unrestricted: isBoolean,
  allowMultipleStatements: isBoolean,
};

const RESULT_POLICY: Checks<ResultPolicy> = {
  maxRows: wholeNumber(1, RESULT_LIMITS.maxRows),
  maxBytes: wholeNumber(1, RESULT_LIMITS.maxBytes),
  timeoutSeconds: wholeNumber(1, RESULT_LIMITS.timeoutSeconds),
};

/**
 * Uses `pick` for a yes or no: every known member must be right, while a further key doesn't fail
 * the policy.
 */
export const isQueryPolicy = (value: unknown): value is QueryPolicy =>
  pick(value, QUERY_POLICY) !== undefined;
export const isResultPolicy = (value: unknown): value is ResultPolicy =>
  pick(value, RESULT_POLICY) !== undefined;

const SAVED = { id: isUuid, alias: isAlias, host: isHost, port: isPort, enabled: isBoolean };

/**
 * Project and terminal profile may be null here though a save demands both, so that servers
 * without them still load.
 */
const SSH: Checks<SshConnectionRecord> = {
  ...SAVED,
  kind: oneOf(["ssh"]),
  user: isSshUser,
  privateKeyName: isSecretName,
  pinnedHostKey: isPinnedKey,
  permission: oneOf(["deny", "auto"]),
  projectId: orNull(isUuid),
  terminalProfileId: orNull(isString),
};

/**
 * Unlike a server, a database can't do without a project. The engines go beyond what can be saved.
 */
const DATABASE: Checks<DatabaseConnectionRecord> = {
  ...SAVED,
  kind: oneOf(["database"]),
  engine: oneOf(["mysql", "postgresql", "sqlserver", "mongodb"]),
  database: isDatabaseName,
  usernameRef: isSecretName,
  passwordRef: isSecretName,
  projectId: isUuid,
  sshConnectionId: orNull(isUuid),
  queryPolicy: isQueryPolicy,
  resultPolicy: isResultPolicy,
};

/** The record, without keys that it doesn't know; nothing when anything in it is wrong. */
export function parseConnectionRecord(value: unknown): ConnectionRecord | undefined {
  if (!isPlainObject(value)) return undefined;
  if (value.kind === "database") return pick(value, DATABASE);
  // Defaults come first, so whatever the value itself holds wins. A record without a kind becomes
  // SSH, but "ftp" replaces the default and then fails the check.
  const record = pick({ kind: "ssh", enabled: true, terminalProfileId: null, ...value }, SSH);
  if (!record) return undefined;
  // A key line that parses is reduced to its normal form; one of a former form stays as it was.
  const line = parseHostKey(record.pinnedHostKey);
  return line.ok ? { ...record, pinnedHostKey: line.normalized } : record;
}

/** What the store holds beyond the record: older readers look for every connection's SSH fields. */
export function storedRecord(record: ConnectionRecord): object {
  if (record.kind === "ssh") return record;
  // These are names of secrets, not secrets. On loading, the table for databases doesn't list the
  // added fields, so `pick` drops them again.
  const { usernameRef: user, passwordRef: privateKeyName } = record;
  return { ...record, user, privateKeyName, pinnedHostKey: "", permission: "auto" };
}

/** Keys of other forms load, but match no server: the connection waits until it is saved again. */
function isPinnedKey(value: unknown): value is string {
  if (!isString(value)) return false;
  const isFormerForm = /^(?:ssh-ed25519|ssh-rsa|ecdsa-sha2-nistp256) [A-Za-z0-9+/=]+$/.test(value);
  return parseHostKey(value).ok || (value.length <= 4096 && isFormerForm);
}

/**
 * Compared whole and with case, so `passwordRef` and `privateKeyName` pass. A new record field
 * must not take one of these names, or whatever contains it is refused.
 */
const SECRET_KEYS = [
  "privateKey",
  "password",
  "passphrase",
  "token",
  "secret",
  "value",
  "env",
  "key",
];

/** Secrets belong into the keyring. Whatever has a place for one, at any depth, is refused. */
export function hasSecretKey(value: unknown): boolean {
  if (typeof value !== "object" || value === null) return false;
  // Goes down into objects and lists alike: `{ more: [{ token: 1 }] }` is caught at its third
  // level.
  return Object.entries(value).some(
    ([key, member]) => (!Array.isArray(value) && SECRET_KEYS.includes(key)) || hasSecretKey(member),
  );
}

/**
 * All or nothing: one failed check gives undefined. Otherwise a new object is built from the
 * table's keys alone, which is how unknown keys disappear.
 */
function pick<T extends object>(value: unknown, checks: Checks<T>): T | undefined {
  if (!isPlainObject(value)) return undefined;
  const fields: [string, (member: unknown) => boolean][] = Object.entries(checks);
  return fields.every(([key, check]) => check(value[key]))
    ? (Object.fromEntries(fields.map(([key]) => [key, value[key]])) as T)
    : undefined;
}

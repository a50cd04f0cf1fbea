/*
 * Turns the unknown payload of a save or a delete into a typed request, or throws an error whose
 * text can be shown to the user. A save runs through an ordered table of rules and then through
 * the parser that also reads the saved file, so nothing gets in that couldn't be loaded again. A
 * typed login is split off early and travels beside the record, which holds only the names for it.
 * Whether the project, the key or the route exists isn't decided here but when the connection is
 * saved.
 */
import { randomUUID } from "node:crypto";
import {
  hasExactKeys,
  isBoolean,
  isPlainObject,
  isString,
  isUuid,
  oneOf,
  orNull,
  textOf,
} from "../../common/checks";
import {
  CONNECTION_TEXTS,
  type ConnectionDeleteRequest,
  type ConnectionRecord,
  type DatabaseConnectionRecord,
  type DatabaseCredentials,
  isAlias,
  isDatabaseName,
  isHost,
  isPort,
  isSshUser,
} from "../../common/connections";
import { parseHostKey } from "../../common/host-key-line";
import { isSecretName, MAX_SECRET_VALUE } from "../../common/keyring";
import {
  hasSecretKey,
  isQueryPolicy,
  isResultPolicy,
  parseConnectionRecord,
} from "./connection-record";

/** A connection as it is to be stored. */
export interface ConnectionSave {
  record: ConnectionRecord;
  /**
   * Has to be kept apart, because the record has an id by then in either case.
   */
  isNew: boolean;
  /** For the keyring, under the names that the record has for them. */
  credentials?: DatabaseCredentials;
}

/** What a field must be, and what the user reads when it isn't. The first failure counts. */
type Rule = readonly [key: string, check: (value: unknown) => boolean, text: string];

/**
 * A missing id is fine and means a new connection.
 */
const isId = (value: unknown) => value === undefined || isUuid(value);
/**
 * Stricter than the record, which allows null: whoever saves a server has to choose a profile.
 */
const isProfile = (value: unknown) => isString(value) && value !== "";
const PROJECT: Rule = ["projectId", isUuid, "Select an open project."];
const ENABLED: Rule = ["enabled", isBoolean, "Choose whether the connection is enabled."];
const ID: Rule = ["id", isId, "Unknown connection"];

/**
 * The order decides which of several problems the user reads first. The keys also serve as the
 * list of what a request may contain, so a field without a rule is rejected.
 */
const SSH_RULES: Rule[] = [
  ["alias", isAlias, CONNECTION_TEXTS.alias],
  ["host", isHost, "Enter a valid SSH hostname or IP address."],
  ["port", isPort, "SSH port must be a whole number from 1 to 65535."],
  ["user", isSshUser, CONNECTION_TEXTS.user],
  ["privateKeyName", isSecretName, CONNECTION_TEXTS.privateKey],
  ["pinnedHostKey", isKeyLine, "Paste the full pinned SSH public host key, not a fingerprint."],
  ["permission", oneOf(["deny", "auto"]), "Select a valid SSH command authority."],
  PROJECT,
  ["terminalProfileId", isProfile, CONNECTION_TEXTS.terminalProfile],
  ENABLED,
  ID,
];

const ENGINES: DatabaseConnectionRecord["engine"][] = [
  "mysql",
  "postgresql",
  "sqlserver",
  "mongodb",
];
const NO_LOGIN = "Enter database credentials or select existing Keyring references.";
const BAD_LIMITS = "Result limits must be whole numbers within the allowed ranges.";

/**
 * A null route passes here and is refused on saving, with a text of its own.
 */
const DATABASE_RULES: Rule[] = [
  ["alias", isAlias, CONNECTION_TEXTS.alias],
  ["host", isHost, "Enter a valid database hostname or IP address."],
  ["port", isPort, "Database port must be a whole number from 1 to 65535."],
  ["database", isDatabaseName, CONNECTION_TEXTS.database],
  ["engine", oneOf(ENGINES), "Select a supported database engine."],
  ["usernameRef", isSecretName, NO_LOGIN],
  ["passwordRef", isSecretName, NO_LOGIN],
  PROJECT,
  ["sshConnectionId", orNull(isUuid), CONNECTION_TEXTS.route],
  ENABLED,
  ID,
  ["queryPolicy", isQueryPolicy, "Select valid database query permissions."],
  ["resultPolicy", isResultPolicy, BAD_LIMITS],
];

/**
 * Laid under the request field by field at the top level only: a policy that is sent replaces the
 * default whole, and one with a member missing fails its rule. The byte limit is 2 × 1024 × 1024.
 */
const DATABASE_DEFAULTS: Partial<DatabaseConnectionRecord> = {
  enabled: true,
  sshConnectionId: null,
  queryPolicy: {
    read: "auto",
    dataModification: "ask",
    schemaModification: "ask",
    administrative: "block",
    unrestricted: false,
    allowMultipleStatements: false,
  },
  resultPolicy: { maxRows: 500, maxBytes: 2_097_152, timeoutSeconds: 30 },
};

export function parseConnectionSave(value: unknown): ConnectionSave {
  if (!isPlainObject(value)) throw rejected();
  // Any other kind takes this path too. "ftp" gets past the rules, which don't look at the kind,
  // and is rejected by the record parser at the end.
  if (value.kind !== "database") {
    if (!Object.hasOwn(value, "alias")) throw rejected();
    return toSave(value, SSH_RULES);
  }
  // The login must be taken out first: its `password` key would make `toSave` reject the whole
  // request.
  const { credentialInput, ...given } = value;
  const request = { ...DATABASE_DEFAULTS, ...given };
  if (credentialInput === undefined) return toSave(request, DATABASE_RULES);
  const credentials = parseCredentials(credentialInput);
  // A fresh name for each typed login keeps it from overwriting a stored secret, and lets a failed
  // save delete what it placed.
  const name = `database-${randomUUID()}`;
  const refs = { usernameRef: `${name}-username`, passwordRef: `${name}-password` };
  // The new names come last and so replace any references that the request brought along.
  return { ...toSave({ ...request, ...refs }, DATABASE_RULES), credentials };
}

function toSave(request: Record<string, unknown>, rules: readonly Rule[]): ConnectionSave {
  // `kind` has no rule but is allowed, so it is added by hand.
  const keys = ["kind", ...rules.map(([key]) => key)];
  if (hasSecretKey(request) || Object.keys(request).some((key) => !keys.includes(key))) {
    throw rejected();
  }
  // Stops at the first failure. A check may also throw a more exact error itself, as `isKeyLine`
  // does.
  for (const [key, check, text] of rules) if (!check(request[key])) throw new Error(text);
  const isNew = request.id === undefined;
  // The record parser demands an id, so a new connection gets one before it is parsed.
  const record = parseConnectionRecord(isNew ? { ...request, id: randomUUID() } : request);
  if (!record) throw rejected();
  return { record, isNew };
}

function parseCredentials(value: unknown): DatabaseCredentials {
  const isCredential = textOf(1, MAX_SECRET_VALUE);
  if (!hasExactKeys(value, ["username", "password"])) throw new Error(CONNECTION_TEXTS.credentials);
  const { username, password } = value;
  // Applies to both parts: neither may be empty or longer than a keyring value can be.
  if (!isCredential(username) || !isCredential(password)) {
    throw new Error(CONNECTION_TEXTS.credentials);
  }
  // Each travels to the database client as a line of its own.
  if (/[\r\n]/.test(username + password)) {
    throw new Error("The database username and password can't hold line breaks.");
  }
  return { username, password };
}

/** The key's own problem is worth more to the user than one text for all. */
function isKeyLine(value: unknown): value is string {
  if (!isString(value)) return false;
  const line = parseHostKey(value);
  // Throws instead of returning false, which would show the rule's general text. "SHA256:abc" is
  // thus answered with "That is a fingerprint."; the general text is left for values that aren't
  // strings.
  if (!line.ok) throw new Error(line.message);
  return true;
}

/**
 * Exactly these two keys, both UUIDs. Every flaw gives the same text as a connection that doesn't
 * exist.
 */
export function parseConnectionDelete(value: unknown): ConnectionDeleteRequest {
  if (!hasExactKeys(value, ["id", "projectId"])) throw new Error("Unknown connection");
  const { id, projectId } = value;
  if (!isUuid(id) || !isUuid(projectId)) throw new Error("Unknown connection");
  return { id, projectId };
}

function rejected() {
  return new Error("Rejected connection");
}

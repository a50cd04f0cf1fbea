import { isOneOf, isPlainObject, isString } from "../../../common/checks";
import {
  CONNECTION_ENVIRONMENTS,
  type ConnectionEnvironment,
  isCredentialReference,
} from "../../../common/plugins";
import { recordList, stringList, textOr } from "../plugin-listing";

/** By the id of the field. A secret field holds a reference, never the secret. */
export type ConnectionValues = Readonly<Record<string, string | number | boolean>>;

interface ProviderResource {
  id: string;
  kind: string;
  name: string;
}

/** What the file holds of a connection, in this order. One that was removed keeps its id. */
interface StoredConnection {
  id: string;
  plugin_id: string;
  type: string;
  name: string;
  state: string;
  schema_version: number;
  /** The working configuration, and the authentication method that goes with it. */
  applied: ConnectionValues;
  auth_method: string;
  environment: ConnectionEnvironment;
  environment_confirmed: boolean;
  scopes: readonly string[];
  /** The scopes that were bound when the user disabled the connection. */
  saved_scopes: readonly string[];
  /** Of the last draft that was accepted. */
  credential_refs: readonly string[];
  account: string;
  identity: string;
  health_message: string;
  granted_permissions: readonly string[];
  denied_permissions: readonly string[];
  resources: readonly ProviderResource[];
  /** When the resources were read, in milliseconds; 0 for never. */
  discovered_at: number;
  /** By the user. Its plug-in being disabled only shows in `state`. */
  disabled: boolean;
  removed: boolean;
  /** An update of the plug-in has brought new capabilities. */
  needs_review: boolean;
}

/** Never changed once it is made, so it can be told from a later one with the same values. */
export interface ConnectionDraft {
  readonly auth: string;
  readonly values: ConnectionValues;
}

/** What is only known until Vantor ends comes on top. */
export interface PluginConnection extends StoredConnection {
  draft: ConnectionDraft;
  /** The draft that has passed a test. */
  tested_draft: ConnectionDraft | null;
  warning: string;
}

export function newConnection(
  of: Pick<StoredConnection, "id" | "plugin_id" | "type" | "name">,
): PluginConnection {
  return withoutSession({
    ...of,
    state: "configuring",
    schema_version: 1,
    applied: {},
    auth_method: "",
    environment: "unknown",
    environment_confirmed: false,
    scopes: [],
    saved_scopes: [],
    credential_refs: [],
    account: "",
    identity: "",
    health_message: "",
    granted_permissions: [],
    denied_permissions: [],
    resources: [],
    discovered_at: 0,
    disabled: false,
    removed: false,
    needs_review: false,
  });
}

/** Nothing for a record that names no connection or no plug-in. */
export function fromStored(stored: Record<string, unknown>): PluginConnection | undefined {
  const { id, plugin_id, type, name, state, schema_version, applied, environment } = stored;
  if (!isString(id) || id === "" || !isString(plugin_id) || plugin_id === "") return undefined;
  const text = (key: keyof StoredConnection) => textOr(stored[key], "");
  return withoutSession({
    id,
    plugin_id,
    type: textOr(type, ""),
    name: textOr(name, id),
    state: textOr(state, "configuring"),
    schema_version: numberOr(schema_version, 1),
    applied: readValues(applied),
    auth_method: text("auth_method"),
    environment: isOneOf(environment, CONNECTION_ENVIRONMENTS) ? environment : "unknown",
    environment_confirmed: stored.environment_confirmed === true,
    scopes: stringList(stored.scopes),
    saved_scopes: stringList(stored.saved_scopes),
    credential_refs: stringList(stored.credential_refs).filter(isCredentialReference),
    account: text("account"),
    identity: text("identity"),
    health_message: text("health_message"),
    granted_permissions: stringList(stored.granted_permissions),
    denied_permissions: stringList(stored.denied_permissions),
    resources: resourcesOf(stored.resources),
    discovered_at: numberOr(stored.discovered_at, 0),
    disabled: stored.disabled === true,
    removed: stored.removed === true || state === "removed",
    needs_review: stored.needs_review === true,
  });
}

export function toStored(connection: PluginConnection): StoredConnection {
  const { draft: _draft, tested_draft: _tested, warning: _warning, ...stored } = connection;
  return stored;
}

/** A provider's answer is no more to be trusted than a file. */
export function resourcesOf(value: unknown): ProviderResource[] {
  return recordList(value).flatMap(({ id, kind, name }) =>
    isString(id) ? { id, kind: textOr(kind, ""), name: textOr(name, "") } : [],
  );
}

function withoutSession(stored: StoredConnection): PluginConnection {
  const { applied, auth_method } = stored;
  return {
    ...stored,
    draft: { auth: auth_method, values: applied },
    tested_draft: null,
    warning: "",
  };
}

function readValues(value: unknown): ConnectionValues {
  const entries = isPlainObject(value) ? Object.entries(value) : [];
  return Object.fromEntries(entries.filter(hasPlainValue));
}

export function isPlainValue(value: unknown): value is ConnectionValues[string] {
  return ["string", "number", "boolean"].includes(typeof value);
}

function hasPlainValue(entry: [string, unknown]): entry is [string, ConnectionValues[string]] {
  return isPlainValue(entry[1]);
}

const numberOr = (value: unknown, otherwise: number) =>
  typeof value === "number" ? value : otherwise;

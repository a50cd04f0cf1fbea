/*
 * Describes what a plug-in offers and turns untyped records, from a package or from the store's
 * own file, into that shape. The readers don't throw: a field of the wrong kind takes a default,
 * and a capability, connection type or field without a usable id is dropped. The two sources name
 * some things differently, so several readers try one name and then the other. A listing that was
 * read, saved and read again therefore comes out the same way.
 */
import { isPlainObject, isString } from "../../common/checks";

const RISKS = ["read", "write", "destructive", "privileged", "interactive", "external-side-effect"];

export interface PluginCapability {
  id: string;
  title: string;
  group: string;
  /** One of six, or whatever the package says. */
  risk: string;
}

export interface PluginPermissions {
  /** Host names. */
  network: readonly string[];
  credentials: string;
  filesystem: string;
  shell: string;
  sockets: string;
  external_write_capabilities: number;
}

export interface PluginConnectionField {
  id: string;
  type: string;
  label: string;
  required: boolean;
  secret: boolean;
  /** Empty where any value will do. */
  enum_values: readonly string[];
  /** The one authentication method that needs the field; empty for all. */
  show_when_auth: string;
}

export interface PluginConnectionType {
  id: string;
  title: string;
  auth_methods: readonly string[];
  fields: readonly PluginConnectionField[];
}

/** A plug-in as a package offers it, or as it was when it was installed. Stored in this order. */
export interface PluginListing {
  id: string;
  name: string;
  publisher: string;
  description: string;
  verification: string;
  source: string;
  version: string;
  minimum_vantor: string;
  local_path: string;
  package_available: boolean;
  requires_connection: boolean;
  managed_by: string;
  categories: readonly string[];
  capabilities: readonly PluginCapability[];
  connection_types: readonly PluginConnectionType[];
  api: string;
  channel: string;
  changelog: string;
  support_url: string;
  signature: string;
  enterprise_locked: boolean;
  required_by_org: boolean;
  update_managed: boolean;
  surfaces: readonly string[];
  permissions: PluginPermissions;
}

export const defaultPermissions: PluginPermissions = {
  network: [],
  credentials: "None",
  filesystem: "None",
  shell: "None",
  sockets: "None",
  external_write_capabilities: 0,
};

/**
 * Readers keep a risk they don't know as it is, so the check has to be made apart from reading.
 * Case counts: "write" is known, "Write" is not.
 */
export const knownRisk = (risk: string): boolean => RISKS.includes(risk);

/**
 * Either mark is enough. A field of type "secret" counts even where its `secret` flag was left out
 * and so was read as false.
 */
export const isSecretField = ({ secret, type }: PluginConnectionField): boolean =>
  secret || type === "secret";

// Packages and stores are written by others. A value of the wrong kind takes the default.

export const textOr = (value: unknown, otherwise: string): string =>
  isString(value) ? value : otherwise;

export const stringList = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter(isString) : [];

/** What a list holds beside records is left out. */
export const recordList = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isPlainObject) : [];

/**
 * The result can be shorter than the input, so a position in it need not be the position in the
 * package. Duplicate ids are kept.
 */
export function readCapabilities(value: unknown): PluginCapability[] {
  return recordList(value).flatMap(({ id, title, group, category, risk }) => {
    if (!isString(id) || id === "") return [];
    // Of a list of risks the first counts: ["write", "read"] gives "write". An empty list gives
    // undefined, which ends as "read" below, as does a missing risk.
    const [firstRisk] = Array.isArray(risk) ? risk : [risk];
    return {
      id,
      title: textOr(title, id),
      group: textOr(group, textOr(category, "")),
      risk: textOr(firstRisk, "read"),
    };
  });
}

export function readPermissions(value: unknown): PluginPermissions {
  // This hands out the shared object, not a copy. Changing the result in place would change the
  // defaults for everyone who holds them.
  if (!isPlainObject(value)) return defaultPermissions;
  const { network, credentials, filesystem, shell, sockets } = value;
  const { external_write_capabilities: externalWrite } = value;
  return {
    network: stringList(network),
    credentials: textOr(credentials, "None"),
    filesystem: textOr(filesystem, "None"),
    shell: textOr(shell, "None"),
    sockets: textOr(sockets, "None"),
    external_write_capabilities: typeof externalWrite === "number" ? externalWrite : 0,
  };
}

/** A package names its types by `type`, a store by `id`. */
export function readConnectionTypes(value: unknown): PluginConnectionType[] {
  return recordList(value).flatMap(({ type, id, title, auth_methods, fields }) => {
    // The fallback to `id` is for a `type` that isn't text. An empty `type` is text, so it wins
    // and the record is dropped, whatever its `id` says.
    const typeId = textOr(type, textOr(id, ""));
    if (typeId === "") return [];
    return {
      id: typeId,
      title: textOr(title, typeId),
      auth_methods: stringList(auth_methods),
      fields: readFields(fields),
    };
  });
}

function readFields(value: unknown): PluginConnectionField[] {
  return recordList(value).flatMap((field) => {
    const { id, type, title, label, required, secret, enum_values, show_when_auth } = field;
    if (!isString(id) || id === "") return [];
    // A package's `title` goes before the `label` of a store. For the choices, the mere presence
    // of `enum` decides: with `enum: null` the list is empty and `enum_values` isn't looked at.
    // The two flags need a real true; the text "true" counts as false.
    return {
      id,
      type: textOr(type, "string"),
      label: textOr(title, textOr(label, id)),
      required: required === true,
      secret: secret === true,
      enum_values: stringList("enum" in field ? field.enum : enum_values),
      show_when_auth: textOr(show_when_auth, ""),
    };
  });
}

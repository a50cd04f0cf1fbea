/*
 * Checks what was submitted for a connection against the type its plug-in declares. `checkDraft`
 * returns at the first problem with a text for the user, and otherwise builds a new draft from the
 * declared fields that go with the authentication method. `referencesIn` then reads the credential
 * references out of such a draft.
 */
import { isPlainObject, isString } from "../../../common/checks";
import { isCredentialReference } from "../../../common/plugins";
import { parseUrl } from "../../../common/url";
import {
  isSecretField,
  type PluginConnectionField,
  type PluginConnectionType,
} from "../plugin-listing";
import { type ConnectionDraft, type ConnectionValues, isPlainValue } from "./connection-record";

const MAX_FIELDS = 64;
const MAX_VALUE_LENGTH = 2048;

const ENDPOINT_FIELDS = ["base_url", "endpoint"];
const LOOPBACK_HOSTS = ["127.0.0.1", "localhost"];

/** The fields that an authentication method needs, in the order of the package. */
export function fieldsFor(type: PluginConnectionType, auth: string): PluginConnectionField[] {
  // An empty `show_when_auth` means that the field goes with every method.
  return type.fields.filter(({ show_when_auth: only }) => only === "" || only === auth);
}

/** A draft of nothing but what the package declares, or the first thing that is wrong with it. */
export function checkDraft(
  type: PluginConnectionType,
  auth: string,
  submitted: unknown,
): ConnectionDraft | string {
  if (!type.auth_methods.includes(auth)) {
    return "Authentication method is not declared by the plugin.";
  }
  if (!isPlainObject(submitted)) return "Configuration must be an object.";
  const keys = Object.keys(submitted);
  if (keys.length > MAX_FIELDS) return "Configuration has too many fields.";
  // Looks among all fields of the type, not only those of this method. A value for another method
  // is therefore no error; it is just left out of the draft below.
  const unknown = keys.find((key) => !type.fields.some(({ id }) => id === key));
  if (unknown !== undefined) return `Undeclared field ${unknown}.`;

  const values: [string, ConnectionValues[string]][] = [];
  for (const field of fieldsFor(type, auth)) {
    // Only own properties count, so a field with an id like `constructor` does not pick up an
    // inherited value. A null is not taken as missing and is refused below as no plain value.
    const value = Object.hasOwn(submitted, field.id) ? submitted[field.id] : undefined;
    if (value === undefined) {
      if (field.required) return `Missing ${field.label}.`;
      continue;
    }
    if (!isPlainValue(value)) {
      return `${field.label} must be a text, number, or boolean value.`;
    }
    const problem = valueProblem(field, value);
    if (problem) return problem;
    values.push([field.id, value]);
  }
  return { auth, values: Object.fromEntries(values) };
}

function valueProblem(field: PluginConnectionField, value: ConnectionValues[string]) {
  const { id, label, enum_values: allowed } = field;
  if (isString(value) && value.length > MAX_VALUE_LENGTH) return `${label} is too long.`;
  if (isSecretField(field) && !isCredentialReference(value)) {
    return `${label} must be a Keyring or external credential reference.`;
  }
  // An empty list allows anything. Otherwise only text can match, so the number 7 is refused even
  // where "7" is listed.
  if (allowed.length > 0 && !(isString(value) && allowed.includes(value))) {
    return `${label} is not an allowed value.`;
  }
  if (ENDPOINT_FIELDS.includes(id) && !httpsOrLoopback(value)) {
    return "Endpoint must be https, or loopback http.";
  }
  return undefined;
}

function httpsOrLoopback(value: unknown): boolean {
  if (!isString(value)) return false;
  if (value.startsWith("https://")) return true;
  const url = parseUrl(value);
  return url?.protocol === "http:" && LOOPBACK_HOSTS.includes(url.hostname);
}

/** The credentials that a draft names, in the order of the package. */
export function referencesIn(type: PluginConnectionType, { values }: ConnectionDraft): string[] {
  // Optional secret fields may be absent from the draft, so those without a value are skipped.
  return type.fields
    .filter((field) => isSecretField(field) && Object.hasOwn(values, field.id))
    .map(({ id }) => values[id])
    .filter(isCredentialReference);
}

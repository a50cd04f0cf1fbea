/*
 * Checks the untyped payloads of keyring requests and turns them into typed values, or throws one
 * uniform error. Most parsers follow the same path: requireFields proves that the exact set of
 * fields is there, the fields are tested one by one, and placeOf turns the scope fields into a
 * Place. Transfers and batches use prefixed field names, so that one flat object can carry a
 * source and a target. Nothing here keeps state or touches the vault, so whether a secret or
 * project exists is left to the caller.
 */
import { hasExactKeys, isPlainObject, isRootId } from "../../common/checks";
import {
  isSecretName,
  MAX_SECRET_DESCRIPTION,
  MAX_SECRET_VALUE,
  type SecretPlace,
  type SecretScope,
} from "../../common/keyring";

/** Where a secret lives, as the vault writes it: null for the global scope. */
export interface Place {
  scope: SecretScope;
  projectId: string | null;
}

export interface SecretIdentity extends Place {
  name: string;
}

export interface Transfer {
  source: SecretIdentity;
  target: Place;
}

/**
 * The action decides the shape: a target exists for copy and move but not for delete, so callers
 * must test the action before they read it.
 */
type Batch =
  | { action: "delete"; items: SecretIdentity[] }
  | { action: "copy" | "move"; items: SecretIdentity[]; target: Place };

const MAX_PASSPHRASE_LENGTH = 1024;
const MAX_BATCH_ITEMS = 200;
/**
 * Counted in UTF-16 units, as string length is, not in bytes.
 */
export const MAX_ENV_LENGTH = 1_000_000;

/** Names that a .env file may have brought in beside those that can be typed. */
function isVaultSecretName(value: unknown): value is string {
  // Without the u and i flags \w means ASCII letters, digits and the underscore. So "_NEW" and
  // "my-key" pass, while "../x", a blank or an empty name fails.
  return typeof value === "string" && /^[\w-]{1,128}$/.test(value);
}

export function isStoredName(value: unknown): value is string {
  return isSecretName(value) || isVaultSecretName(value);
}

/** The pieces of a long credential of an outside tool server. The user never sees them. */
export function isMcpCredentialChunkName(name: string): boolean {
  // For example "mcp-chunk-0123456789abcdef-07" matches; capital hex digits or a three-digit
  // ending do not.
  return /^mcp-chunk-[0-9a-f]{16}-\d\d$/.test(name);
}

export function isSecretValue(value: unknown): value is string {
  // An empty string passes, which an import relies on for lines such as "EMPTY=". parsePut refuses
  // it separately.
  return typeof value === "string" && value.length <= MAX_SECRET_VALUE && !value.includes("\0");
}

function isDescription(value: unknown): value is string {
  return (
    typeof value === "string" && value.length <= MAX_SECRET_DESCRIPTION && !value.includes("\0")
  );
}

export function parsePassphrase(payload: unknown): Buffer {
  const { passphrase } = requireFields(payload, ["passphrase"]);
  // The plus sign refuses the empty passphrase, and the class refuses a NUL anywhere in it.
  const isSound = typeof passphrase === "string" && /^[^\0]+$/.test(passphrase);
  if (isSound && passphrase.length <= MAX_PASSPHRASE_LENGTH) return Buffer.from(passphrase);
  throw rejected();
}

export function parsePut(
  payload: unknown,
): SecretIdentity & { description: string; value: string } {
  // After requireFields the rest object can hold nothing but the scope fields.
  const { name, description, value, ...place } = requireFields(
    payload,
    ["name", "description", "value"],
    PLACE,
  );
  if (isStoredName(name) && isDescription(description) && isSecretValue(value) && value !== "") {
    return { name, ...placeOf(place, PLACE), description, value };
  }
  throw rejected();
}

export function parseMetadata(payload: unknown): SecretIdentity & { description: string } {
  const { name, description, ...place } = requireFields(payload, ["name", "description"], PLACE);
  if (isStoredName(name) && isDescription(description)) {
    return { name, ...placeOf(place, PLACE), description };
  }
  throw rejected();
}

/** For everything that only names a secret. */
export function parseIdentity(payload: unknown): SecretIdentity {
  const { name, ...place } = requireFields(payload, ["name"], PLACE);
  if (isStoredName(name)) return { name, ...placeOf(place, PLACE) };
  throw rejected();
}

/** The project whose secrets are asked for; all of them when there is none. */
export function parseList(payload: unknown): string | undefined {
  // Both undefined and an empty object ask for everything. null is neither, so it goes on to
  // requireFields and is rejected.
  if (payload === undefined || hasExactKeys(payload, [])) return undefined;
  const { projectId } = requireFields(payload, ["projectId"]);
  if (isRootId(projectId)) return projectId;
  throw rejected();
}

export function parseTransfer(payload: unknown): Transfer {
  const { name, ...places } = requireFields(payload, ["name"], FROM, TO);
  if (!isStoredName(name)) throw rejected();
  return { source: { name, ...placeOf(places, FROM) }, target: placeOf(places, TO) };
}

export function parseBatch(payload: unknown): Batch {
  // The action is looked at before the fields are checked, because it decides which are allowed: a
  // delete that carries a target is refused, and a copy without one too.
  const isDelete = isPlainObject(payload) && payload.action === "delete";
  const { action, items, ...place } = isDelete
    ? requireFields(payload, ["action", "items"])
    : requireFields(payload, ["action", "items"], TO);
  if (!Array.isArray(items) || items.length > MAX_BATCH_ITEMS) throw rejected();
  // One malformed item throws and so refuses the whole batch before anything is changed. An empty
  // list passes.
  const secrets = items.map(parseIdentity);
  if (action === "delete") return { action, items: secrets };
  if (action === "copy" || action === "move") {
    return { action, items: secrets, target: placeOf(place, TO) };
  }
  throw rejected();
}

export function parseImport(payload: unknown): Place & { text: string } {
  const { text, ...place } = requireFields(payload, ["text"], PLACE);
  if (typeof text === "string" && text.length <= MAX_ENV_LENGTH) {
    return { ...placeOf(place, PLACE), text };
  }
  throw rejected();
}

/** What the page sends: the text comes from a file that the user picks, never from the page. */
export function parseImportTarget(payload: unknown): SecretPlace {
  // Called for its checks alone. The payload goes back in its original shape, since parseImport
  // expects those same fields again once the text is added.
  placeOf(requireFields(payload, [], PLACE), PLACE);
  return payload as SecretPlace;
}

interface SshKeySave extends Place {
  /** Empty: named after the key's file. */
  name: string;
  description: string;
  attachmentId: string;
  replace: boolean;
}

export function parseSshKeySave(payload: unknown): SshKeySave {
  const { name, description, attachmentId, replace, ...place } = requireFields(
    payload,
    ["name", "description", "attachmentId", "replace"],
    PLACE,
  );
  // The s flag lets the dot match line breaks too, so this limits the length and not the
  // characters.
  const isId = typeof attachmentId === "string" && /^.{8,64}$/s.test(attachmentId);
  const isName = typeof name === "string" && name.length <= 128;
  if (isId && isName && isDescription(description) && typeof replace === "boolean") {
    // Trimmed after the length check, so a name of blanks ends up empty and counts as not given.
    return { name: name.trim(), description, attachmentId, replace, ...placeOf(place, PLACE) };
  }
  throw rejected();
}

/** The two fields that tell a place: the second one is there only for a project. */
type PlaceKeys = readonly [scope: string, projectId: string];
const PLACE: PlaceKeys = ["scope", "projectId"];
const FROM: PlaceKeys = ["fromScope", "fromProjectId"];
const TO: PlaceKeys = ["toScope", "toProjectId"];

/** Throws unless the payload has exactly these fields and those of these places. */
function requireFields(
  payload: unknown,
  keys: readonly string[],
  ...places: PlaceKeys[]
): Record<string, unknown> {
  if (!isPlainObject(payload)) throw rejected();
  // With fromScope "project" the payload needs fromProjectId as well; with "global" that field
  // must be absent, and even a null there is refused. Any other scope gets past this step at first
  // and fails in placeOf.
  const placeKeys = places.flatMap(([scope, projectId]) =>
    payload[scope] === "project" ? [scope, projectId] : [scope],
  );
  if (!hasExactKeys(payload, [...keys, ...placeKeys])) throw rejected();
  return payload;
}

/**
 * The sole place where the null of the global scope comes from; payloads never carry it.
 */
function placeOf(fields: Record<string, unknown>, [scopeKey, projectKey]: PlaceKeys): Place {
  const scope = fields[scopeKey];
  const projectId = fields[projectKey];
  if (scope === "global") return { scope, projectId: null };
  if (scope === "project" && isRootId(projectId)) return { scope, projectId };
  throw rejected();
}

export function rejected() {
  return new Error("Rejected keyring request");
}

/*
 * Defines the stored form of an MCP connection and reads it back from unknown data.
 * parseConnectionRecord checks single fields, fills gaps from newConnection, parses the tool
 * catalog and the policy, and last tests that the fields fit together. A fault in the connection,
 * its policy or a tool's main fields throws, while a malformed provenance or observation is merely
 * dropped from its tool.
 */
import {
  isBoolean,
  isOneOf,
  isPlainObject,
  isString,
  isUuid,
  oneOf,
  orNull,
  textOf,
  wholeNumber,
} from "../../common/checks";
import { isSecretName } from "../../common/keyring";
import {
  MCP_APPROVAL_MODES,
  MCP_AUTH_STATES,
  MCP_TOOL_ACTIONS,
  type McpConnection,
  type McpConnectionPolicy,
  type McpToolAction,
  type McpTransport,
} from "../../common/mcp-connections";
import { isValidAlias, mcpService } from "../../common/mcp-services";
import { payload } from "../core/payload";
import { isHttpsUrl, isMcpUrl } from "./endpoint-url";
import {
  MCP_CLASSIFIER_VERSION,
  MCP_CONFIDENCES,
  MCP_TOOL_KINDS,
  type McpConfidence,
  type McpToolKind,
} from "./tools/tool-assessment";

/** Who decided what a tool does, and for which server and definition. */
export interface McpToolProvenance {
  source: "auto" | "user";
  classifierVersion: number;
  identity: string | null;
  fingerprint: string | null;
  /** The decision rests on a whole definition from a server whose tools were looked through. */
  trusted: boolean;
  /**
   * Comes with confidence or not at all; isProvenance refuses one without the other.
   */
  kind?: McpToolKind;
  confidence?: McpConfidence;
}

/** The definition as it was last listed. */
export interface McpToolObservation {
  identity: string | null;
  fingerprint: string | null;
  complete: boolean;
}

export interface McpToolCatalogEntry {
  name: string;
  title: string;
  enabled: boolean;
  action: McpToolAction;
  /** The user has chosen the action. */
  actionOverridden?: true;
  provenance?: McpToolProvenance;
  observed?: McpToolObservation;
}

/** An outside server as it is stored. Its credential is in the keyring alone. */
export interface McpConnectionRecord extends McpConnection {
  /** The program's full path and its arguments, for "stdio". */
  command: string[] | null;
  lastCheckedAt?: string;
  discoveredToolCount?: number;
  toolCatalog: McpToolCatalogEntry[];
  policyOverrides: McpConnectionPolicy;
}

type Destination = Pick<McpConnectionRecord, "command" | "url">;

/** A user may lead a connection elsewhere at any time, also while a turn uses it. */
export function isSameServer(one: Destination, other: Destination): boolean {
  // Comparing JSON keeps the order and the borders of the parts: ["a b"] and ["a", "b"] differ,
  // and two null commands are equal.
  return one.url === other.url && JSON.stringify(one.command) === JSON.stringify(other.command);
}

export const MCP_TOOL_CATALOG_LIMIT = 500;

/**
 * newConnection hands out this very object, so a changed policy must be a new object, not an edit
 * in place.
 */
export const DEFAULT_CONNECTION_POLICY: McpConnectionPolicy = {
  read: "inherit",
  write: "inherit",
  delete: "inherit",
  unknown: "inherit",
};

export function isMcpToolName(value: unknown): value is string {
  // ASCII letters, digits, underscores and hyphens, 1 to 80 of them; a dot, a slash or a space is
  // refused.
  return typeof value === "string" && /^[\w-]{1,80}$/.test(value);
}

export const isConnectionName = (value: unknown): value is string =>
  textOf(1, 80)(value) && !value.includes("\n");

/** The program and its arguments. */
function isCommand(value: unknown): value is string[] {
  // Checks the stored form only; the length of an argument and the program's name are for
  // parseCommand to judge.
  const isSound = (text: unknown) => typeof text === "string" && /^[^\0\n]+$/.test(text);
  return Array.isArray(value) && value.length > 0 && value.length <= 8 && value.every(isSound);
}

/** What the settings page may show of a failure: no path, no address. */
export function safeStoredError(text: string): string {
  // A text that breaks a rule is dropped whole, not trimmed: "open /tmp/x failed" becomes "", and
  // so does one of 161 characters.
  return text.length <= 160 && !/[/\\\n]/.test(text) ? text : "";
}

export function safeToolTitle(text: string): string {
  // A run of breaks becomes one space, so "Read\r\nfile" gives "Read file". Without breaks, and
  // with 1 to 160 characters, the result has the form that parseToolFields wants.
  const title = text.replace(/[\r\n\0]+/g, " ").trim();
  return title.slice(0, 160) || "MCP tool";
}

const isAlias = (value: unknown): value is string =>
  isString(value) && (value === "" || isValidAlias(value));
const isList = (value: unknown): value is unknown[] => Array.isArray(value);
const isTextList = (value: unknown): value is string[] => isList(value) && value.every(isString);
const isCount = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0;
const isKnownService = (value: unknown): value is string =>
  isString(value) && mcpService(value) !== null;

/**
 * The first group is required. What is missing from the second gets a default in
 * parseConnectionRecord, save for lastCheckedAt and discoveredToolCount, which stay absent.
 */
const parseFields = payload(
  "Not an MCP connection",
  {
    id: isUuid,
    name: isConnectionName,
    transport: oneOf<McpTransport>(["stdio", "http"]),
    command: orNull(isCommand),
    url: orNull(isString),
    projectId: orNull(isUuid),
    enabled: isBoolean,
    tokenName: orNull(isSecretName),
  },
  {
    serviceId: orNull(isKnownService),
    nickname: isString,
    alias: isAlias,
    allProjects: isBoolean,
    scopes: isTextList,
    scopesSelected: isBoolean,
    authState: oneOf(MCP_AUTH_STATES),
    lastError: isString,
    lastCheckedAt: isString,
    discoveredToolCount: isCount,
    toolCatalog: isList,
    policyOverrides: isPlainObject,
  },
);

/** Throws for anything else: a connection is never half right. */
export function parseConnectionRecord(value: unknown): McpConnectionRecord {
  // These two are only known to be a list and an object so far, so they are kept out of fields and
  // parsed on their own.
  const {
    toolCatalog = [],
    policyOverrides = DEFAULT_CONNECTION_POLICY,
    ...fields
  } = parseFields(value);
  // The order matters: defaults first, then the stored fields, then the parsed values that replace
  // both.
  const record: McpConnectionRecord = {
    ...newConnection(fields),
    ...fields,
    lastError: safeStoredError(fields.lastError ?? ""),
    toolCatalog: parseToolCatalog(toolCatalog),
    policyOverrides: parseConnectionPolicy(policyOverrides),
  };
  if (!isWhole(record)) throw new Error("Not an MCP connection");
  return record;
}

/** What has never been checked or chosen yet. */
export function newConnection(
  fields: Pick<
    McpConnectionRecord,
    "id" | "name" | "transport" | "command" | "url" | "projectId" | "enabled" | "tokenName"
  >,
): McpConnectionRecord {
  // Picked by name, as parseConnectionRecord passes an object with more fields in it.
  const { id, name, transport, command, url, projectId, enabled, tokenName } = fields;
  return {
    id,
    name,
    transport,
    command,
    url,
    projectId,
    enabled,
    tokenName,
    serviceId: null,
    nickname: "",
    alias: "",
    allProjects: false,
    scopes: [],
    scopesSelected: false,
    authState: "unknown",
    lastError: "",
    toolCatalog: [],
    policyOverrides: DEFAULT_CONNECTION_POLICY,
  };
}

/**
 * A "stdio" record has a command and neither a URL nor a catalog service; an "http" record has a
 * URL and no command. With a service the URL must pass isHttpsUrl, otherwise isMcpUrl decides.
 */
function isWhole(record: McpConnectionRecord): boolean {
  const { transport, command, url, serviceId, allProjects, projectId } = record;
  if (!allProjects && projectId === null) return false;
  if (transport === "stdio") return command !== null && url === null && serviceId === null;
  return command === null && url !== null && (serviceId ? isHttpsUrl(url) : isMcpUrl(url));
}

/** "auto" is how older versions wrote "inherit". */
export function parseConnectionPolicy(value: unknown): McpConnectionPolicy {
  const isMode = (mode: unknown) => mode === "auto" || isOneOf(mode, MCP_APPROVAL_MODES);
  const isKnown = (mode: unknown): mode is string => isMode(mode);
  // All four modes must be there; a policy that lacks one is refused, not filled up.
  const policy = payload("Not an MCP policy", {
    read: isKnown,
    write: isKnown,
    delete: isKnown,
    unknown: isKnown,
  })(value);
  const modes = Object.entries(policy).map(([name, mode]) => [
    name,
    mode === "auto" ? "inherit" : mode,
  ]);
  return Object.fromEntries(modes);
}

const parseToolFields = payload(
  "Not an MCP tool",
  {
    name: isMcpToolName,
    title: (value: unknown): value is string => textOf(1, 160)(value) && !/[\r\n]/.test(value),
    action: oneOf(MCP_TOOL_ACTIONS),
    enabled: isBoolean,
  },
  {
    actionOverridden: isBoolean,
    // Let through unjudged here, so that a malformed one costs the tool its provenance and not the
    // whole record; parseTool does the checking.
    provenance: (_value: unknown): _value is unknown => true,
    observed: (_value: unknown): _value is unknown => true,
  },
);

function parseToolCatalog(tools: unknown[]): McpToolCatalogEntry[] {
  const catalog = tools.map(parseTool);
  // A repeated name makes the set smaller than the list: three tools with two names give 2 < 3,
  // and the catalog is refused.
  const names = new Set(catalog.map(({ name }) => name));
  if (catalog.length > MCP_TOOL_CATALOG_LIMIT || names.size < catalog.length) {
    throw new Error("Not an MCP tool catalog");
  }
  return catalog;
}

function parseTool(value: unknown): McpToolCatalogEntry {
  const { name, title, enabled, action, ...rest } = parseToolFields(value);
  // A stored false counts like a missing flag, so actionOverridden is either true or absent.
  // Without it, a stored "mcp.read" comes back as "mcp.unknown".
  const isUsers = rest.actionOverridden === true;
  return {
    name,
    title,
    enabled,
    // Nobody but the user makes a tool Read for good.
    action: action === "mcp.read" && !isUsers ? "mcp.unknown" : action,
    ...(isUsers && { actionOverridden: true }),
    ...(isProvenance(rest.provenance) && { provenance: rest.provenance }),
    ...(isObservation(rest.observed) && { observed: rest.observed }),
  };
}

const isIdentity = (value: unknown): value is string =>
  textOf(1, 300)(value) && !/[\r\n]/.test(value);
const isFingerprint = (value: unknown): value is string =>
  isString(value) && /^[0-9a-f]{64}$/.test(value);
/**
 * A version above that of the present classifier is refused, so a provenance written by a later
 * one is dropped.
 */
const isVersion = wholeNumber(1, MCP_CLASSIFIER_VERSION);
/**
 * Both keys must exist, though either may be null.
 */
const BINDING = { identity: orNull(isIdentity), fingerprint: orNull(isFingerprint) };

const parseProvenance = payload(
  "Not a provenance",
  {
    source: oneOf(["auto", "user"] as const),
    classifierVersion: isVersion,
    ...BINDING,
    trusted: isBoolean,
  },
  { kind: oneOf(MCP_TOOL_KINDS), confidence: oneOf(MCP_CONFIDENCES) },
);
const parseObservation = payload("Not an observation", { ...BINDING, complete: isBoolean });

function isProvenance(value: unknown): value is McpToolProvenance {
  // The "in" tests bind tighter than the comparison, so this asks for both keys or neither.
  return accepts(parseProvenance, value) && "kind" in value === "confidence" in value;
}

function isObservation(value: unknown): value is McpToolObservation {
  return accepts(parseObservation, value);
}

/**
 * Only whether parse throws matters; its result is discarded and callers keep the original value.
 */
function accepts(parse: (value: unknown) => unknown, value: unknown): value is object {
  try {
    parse(value);
    return true;
  } catch {
    return false;
  }
}

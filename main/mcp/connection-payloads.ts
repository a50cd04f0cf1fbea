/*
 * Checks the form of requests about MCP connections and throws a short fixed text when it is
 * wrong. Most parsers are tables of checks given to payload; the two save parsers go on to fill in
 * missing values and apply rules of their own. The command and URL of a server save pass through
 * unjudged, and parseCommand judges a command separately.
 */
import {
  isBoolean,
  isPlainObject,
  isString,
  isUuid,
  oneOf,
  orNull,
  textOf,
} from "../../common/checks";
import {
  MCP_TOOL_ACTIONS,
  type McpConnectionPolicy,
  type McpTransport,
} from "../../common/mcp-connections";
import { isMcpScope, mcpService } from "../../common/mcp-services";
import { payload } from "../core/payload";
import { isConnectionName, isMcpToolName, parseConnectionPolicy } from "./connection-record";
import { isHttpsUrl } from "./endpoint-url";

const REJECTED = "Rejected MCP record";

/** For the services to look into: each transport has its own rules. */
const isAnything = (_value: unknown): _value is unknown => true;
const isLine = (longest: number) => (value: unknown) =>
  textOf(0, longest)(value) && !value.includes("\n");
const isNickname = (value: unknown): value is string => isLine(80)(value);
/** The keyring has the last word on it. */
const isPastedToken = (value: unknown): value is string =>
  isString(value) && /^[^\r\n]{1,4096}$/.test(value);

/** One connection by its id. */
export const parseMcpIdentity = payload(REJECTED, { id: isUuid });
export const parseMcpProbe = payload("Rejected MCP probe", { id: isUuid });

export const parseMcpValidate = payload(REJECTED, {
  id: isUuid,
  token: [isPastedToken, "Enter an access token."],
});

export const parseMcpScopes = payload(REJECTED, {
  endpoint: [(value): value is string => isString(value) && isHttpsUrl(value), "Rejected MCP URL"],
});

export type ServerSave = ReturnType<typeof parseServerSave>;

export function parseServerSave(value: unknown) {
  const save = payload(
    REJECTED,
    {
      name: isConnectionName,
      transport: oneOf<McpTransport>(["stdio", "http"]),
      enabled: isBoolean,
    },
    {
      id: orNull(isUuid),
      projectId: orNull(isUuid),
      allProjects: isBoolean,
      command: isAnything,
      url: isAnything,
      token: orNull(isPastedToken),
    },
  )(value);
  const { id = null, projectId = null, allProjects = false, token = null } = save;
  const name = save.name.trim();
  // Trimming can empty a name made of spaces, so the test comes after it. Without allProjects
  // there must be a project to belong to.
  if (name === "" || (!allProjects && projectId === null)) throw new Error(REJECTED);
  // The cleaned values follow the spread, or the raw ones would win.
  return { ...save, id, name, projectId, allProjects, token };
}

/** The longest argument that can be saved. */
const MAX_ARGUMENT_LENGTH = 512;

/** A program and its arguments. Nothing in the program's name may mean something to a shell. */
export function parseCommand(value: unknown): [program: string, ...args: string[]] {
  const isArgument = (text: unknown) =>
    isString(text) && text.length <= MAX_ARGUMENT_LENGTH && /^[^\0\n]+$/.test(text);
  const isSound = Array.isArray(value) && value.length <= 8 && value.every(isArgument);
  // An unsound list becomes an empty one, so that the missing program below refuses it: nine parts
  // fail, eight can pass.
  const [program, ...args] = isSound ? value : [];
  // Refuses "../run" and "/opt/../run" but not "/opt/run..old". Only the program is tested, so an
  // argument may contain a pipe sign.
  if (!program || /^\.\.|\/\.\.\/|\\\.\.\\|[;&|<>`$]/.test(program)) {
    throw new Error("Rejected MCP command");
  }
  return [program, ...args];
}

/**
 * The limit counts duplicates too, as they are only removed afterwards.
 */
const isScopeList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length <= 64 && value.every(isMcpScope);

export type CatalogSave = ReturnType<typeof parseCatalogSave>;

export function parseCatalogSave(value: unknown) {
  const save = payload(
    REJECTED,
    {
      serviceId: [
        (id): id is string => isString(id) && mcpService(id) !== null,
        "Unknown catalog service",
      ],
      nickname: isNickname,
      endpoint: isString,
      alias: textOf(0, 80),
      enabled: isBoolean,
      allProjects: isBoolean,
      scopesSelected: isBoolean,
      scopes: isAnything,
    },
    { id: isAnything, projectId: isAnything },
  )(value);
  // Tested before the ids and scopes, which payload let through, so this text is the one given
  // when those are wrong as well.
  if (!save.scopesSelected) throw new Error("Select scopes or choose provider consent.");
  const { id = null, projectId = null, scopes } = save;
  const isId = orNull(isUuid);
  if (!isId(id) || !isId(projectId) || !isScopeList(scopes)) throw new Error(REJECTED);
  // A list of "a", "b", "a" becomes "a", "b": the first of each stays, in order.
  return { ...save, id, projectId, scopes: [...new Set(scopes)] };
}

const TOOL = { id: isUuid, toolName: isMcpToolName };
export const parseMcpToolOverride = payload("Rejected MCP tool classification", {
  ...TOOL,
  action: oneOf(MCP_TOOL_ACTIONS),
});
export const parseMcpToolEnabled = payload("Rejected MCP tool enabled change", {
  ...TOOL,
  enabled: isBoolean,
});
export const parseMcpToolReset = payload(
  "Rejected MCP tool reset",
  { id: isUuid },
  { toolName: isMcpToolName },
);

const REJECTED_POLICY = "Rejected MCP connection policy";

/** Only its form: what it asks for is looked at once the keyring is known to be open. */
export function parseMcpPolicyRequest(value: unknown): { id: string; policy: object } {
  // Anything but an object gives two undefined values, which the next line refuses.
  const { id, policy } = isPlainObject(value) ? value : {};
  if (isString(id) && isPlainObject(policy)) return { id, policy };
  throw new Error(REJECTED_POLICY);
}

/**
 * Takes what parseMcpPolicyRequest returned; only here must the id be a UUID and the modes be
 * known ones. A wrong id falls through to the same error as a wrong policy.
 */
export function readMcpPolicy({ id, policy }: { id: string; policy: object }): McpConnectionPolicy {
  try {
    if (isUuid(id)) return parseConnectionPolicy(policy);
  } catch {
    // One text, whatever is wrong with it.
  }
  throw new Error(REJECTED_POLICY);
}

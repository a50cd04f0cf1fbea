/*
 * Checks what the agent passes to the two broker tools and turns it into typed requests. Both
 * parsers put the whole value through `isSafeArguments` first, then demand the exact set of keys,
 * and then look at the single fields. A wrong broker call comes back as a sentence for the agent,
 * a wrong upload call as undefined. A caller of `parseBrokerCall` therefore has to tell a string
 * from a request before using it.
 */
import { hasExactKeys, isPlainObject, isString } from "../../../common/checks";
import { isValidAlias } from "../../../common/mcp-services";
import { isMcpToolName } from "../connection-record";

export type CallArguments = Record<string, unknown>;

const MAX_JSON_LENGTH = 65_536;
/**
 * The outermost object is at depth 0. In a broker call `arguments` is at 1 and its members at 2,
 * so the wrapper uses up part of the allowance.
 */
const MAX_DEPTH = 12;
/**
 * For one array or object, not for all together; the length of the JSON limits the total.
 */
const MAX_ENTRIES = 1000;
const MAX_KEY_LENGTH = 256;
/** In careless programs they reach every object. */
const POISONED_KEYS = ["__proto__", "constructor", "prototype"];

/** Plain data of a moderate size, which any server can be given. */
export function isSafeArguments(value: unknown): value is CallArguments {
  // The order matters: the walk stops at the depth limit, so an object that contains itself is
  // refused there and never reaches `JSON.stringify`, which would throw.
  return isPlainObject(value) && isSafeValue(value, 0) && hasModerateSize(value);
}

function hasModerateSize(value: CallArguments): boolean {
  return JSON.stringify(value).length <= MAX_JSON_LENGTH;
}

function isSafeValue(value: unknown, depth: number): boolean {
  if (depth > MAX_DEPTH) return false;
  if (value === null || typeof value === "string" || typeof value === "boolean") return true;
  // JSON writes NaN and the infinities as null, so the server would get another value than the
  // agent gave.
  if (typeof value === "number") return Number.isFinite(value);
  if (Array.isArray(value)) {
    return value.length <= MAX_ENTRIES && value.every((entry) => isSafeValue(entry, depth + 1));
  }
  if (!isPlainObject(value)) return false;
  const members = Object.entries(value);
  return (
    members.length <= MAX_ENTRIES &&
    members.every(
      ([key, member]) =>
        key.length <= MAX_KEY_LENGTH &&
        !POISONED_KEYS.includes(key) &&
        isSafeValue(member, depth + 1),
    )
  );
}

/** A call of one tool of one connection. */
interface McpBrokerRequest {
  alias: string;
  toolName: string;
  args: CallArguments;
}

/** The request, or what the agent is told about a wrong one. */
export function parseBrokerCall(value: unknown): McpBrokerRequest | string {
  if (!isSafeArguments(value)) {
    return "MCP broker request arguments were rejected by validation.";
  }
  if (!hasExactKeys(value, ["connection_alias", "tool_name", "arguments"])) {
    return "MCP broker request must include only connection_alias, tool_name, and arguments.";
  }
  const { connection_alias: alias, tool_name: toolName, arguments: args } = value;
  // `args` was already walked as a part of `value`, so what remains to be known is that it is an
  // object and not, say, a list or a text.
  if (isAlias(alias) && isMcpToolName(toolName) && isPlainObject(args)) {
    return { alias, toolName, args };
  }
  return "MCP broker request fields did not match the advertised schema.";
}

const isAlias = (value: unknown): value is string => isString(value) && isValidAlias(value);

/** One local file for a connected service. */
export interface McpUploadRequest {
  alias: string;
  /** The service's tool that tells where the file goes. */
  prepareTool: string;
  filePath: string;
  contentType: string;
  args: CallArguments;
}

/**
 * The lookahead limits the whole text to 127 characters. `image/svg+xml` passes, but `text/plain;
 * charset=utf-8` fails, as neither the semicolon nor the space is in the set.
 */
const CONTENT_TYPE = /^(?=.{1,127}$)[\w!#$&^.+-]+\/[\w!#$&^.+-]+$/;

export function parseUploadCall(value: unknown): McpUploadRequest | undefined {
  const keys = [
    "connection_alias",
    "prepare_tool_name",
    "file_path",
    "content_type",
    "arguments" as const,
  ];
  if (!isSafeArguments(value) || !hasExactKeys(value, keys)) return undefined;
  const { connection_alias: alias, prepare_tool_name: prepareTool, arguments: args } = value;
  const { file_path: filePath, content_type: contentType } = value;
  // Looks at the form alone: 1 to 4096 characters without NUL or line breaks. Whether the file
  // exists is not asked here.
  const isPath = isString(filePath) && /^[^\0\r\n]{1,4096}$/.test(filePath);
  const isType = isString(contentType) && CONTENT_TYPE.test(contentType);
  return isAlias(alias) && isMcpToolName(prepareTool) && isPath && isType && isPlainObject(args)
    ? { alias, prepareTool, filePath, contentType, args }
    : undefined;
}

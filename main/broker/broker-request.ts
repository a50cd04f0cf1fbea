/*
 * Turns one line of JSON into a typed request, or into undefined when it does not fit. Version,
 * token and key names are checked first for every operation; after that, the operation decides
 * which further keys and values it accepts.
 */
import { isOneOf, isPlainObject, isRootId, isString, textOf } from "../../common/checks";
import { parsedJson } from "../../common/json";

/** A line of an agent's tool. The token names its turn. */
export type BrokerRequest = { token: string } & (
  | { op: "ping" }
  | { op: "job_status"; jobId: string }
  | { op: "ssh"; alias: string; command: string }
  | { op: "query"; alias: string; sql: string; label: string }
);

const REQUEST_KEYS = [
  "alias",
  "command",
  "jobId",
  "label",
  "op",
  "operationId",
  "sql",
  "token",
  "v",
];

/**
 * The length counts UTF-16 units, not bytes: 65,536 is accepted, 65,537 is not.
 */
const isCommand = (value: unknown): value is string =>
  isString(value) && value.length >= 1 && value.length <= 65_536;
const isLabel = textOf(0, 128);

/** Nothing for a line of any other form. */
export function parseBrokerRequest(line: string): BrokerRequest | undefined {
  const request = parsedJson(line);
  if (!isPlainObject(request) || request.v !== 1 || !isString(request.token)) return undefined;
  const keys = Object.keys(request);
  // One unknown key rejects the whole line, even for a ping.
  if (!keys.every((key) => isOneOf(key, REQUEST_KEYS))) return undefined;
  const has = (...unwanted: string[]) => unwanted.some((key) => keys.includes(key));
  const { token, op, alias, command, sql, label = "", jobId, operationId } = request;

  if (op === "ping") return { op, token };
  if (op === "job_status") {
    const isClean = !has("alias", "command", "sql", "operationId", "label");
    return isClean && isRootId(jobId) ? { op, token, jobId } : undefined;
  }
  // A poll under the SSH operation becomes a `job_status` request. This must come before the alias
  // check, since such a line needs no alias.
  if (op === "ssh" && has("operationId")) {
    return isRootId(operationId) ? { op: "job_status", token, jobId: operationId } : undefined;
  }
  if (!isString(alias)) return undefined;
  if (op === "ssh") {
    const isClean = !has("sql", "jobId", "label");
    return isClean && isCommand(command) ? { op, token, alias, command } : undefined;
  }
  if (op === "query") {
    const isClean = !has("command", "operationId", "jobId");
    return isClean && isCommand(sql) && isLabel(label)
      ? { op, token, alias, sql, label }
      : undefined;
  }
  return undefined;
}

/*
 * Turns the parsed JSON of the account service into typed answers, so that callers get no
 * unchecked value. A wrong outer shape gives no result, or for a search one with `ok: false`,
 * while a wrong field within a row only becomes an empty string or `false`. Rows are capped and
 * texts cut, which bounds what a huge answer can pass on.
 */
import {
  type AccessEnvironment,
  type AccountMemoryRow,
  type AccountServicesResult,
  HOSTED_SERVICE_STATES,
  type HostedMemoryCandidate,
  type HostedMemorySearch,
  type HostedServiceStatus,
  SERVICE_REASONS,
} from "../../common/account";
import { isOneOf, isPlainObject, wholeNumber } from "../../common/checks";
import { ACCOUNT_MESSAGES } from "./account-status";

const MAX_CANDIDATES = 100;
const MAX_ROWS = 50;
const isHttpStatus = wholeNumber(100, 599);

/** Nothing for a list of anything else; rows that are no records count as empty ones. */
function rowsOf(value: unknown, most: number): Record<string, unknown>[] | undefined {
  if (!Array.isArray(value)) return undefined;
  return value.slice(0, most).map((row) => (isPlainObject(row) ? row : {}));
}

/**
 * Cuts first and takes out NUL characters afterwards, so the result may be shorter than `longest`:
 * "a\0b" cut to 2 gives "a". A number becomes an empty string and is not converted.
 */
function clip(value: unknown, longest: number): string {
  return typeof value === "string" ? value.slice(0, longest).replaceAll("\0", "") : "";
}

/** Nothing unless both services are told of. */
export function readServices(json: unknown): AccountServicesResult["services"] {
  const { memory, access } = isPlainObject(json) ? json : {};
  const services = { memory: readService(memory), access: readService(access) };
  return services.memory && services.access
    ? { memory: services.memory, access: services.access }
    : null;
}

function readService(value: unknown): HostedServiceStatus | undefined {
  const { enabled, state, reason, backendStatus } = isPlainObject(value) ? value : {};
  // Without these two the service counts as not told of, and `readServices` then gives up the
  // whole answer.
  if (typeof enabled !== "boolean" || !isOneOf(state, HOSTED_SERVICE_STATES)) return undefined;
  // Spreading `false` adds nothing, so an unknown reason or a status such as 700 is left out
  // without losing the rest.
  return {
    enabled,
    state,
    ...(isOneOf(reason, SERVICE_REASONS) && { reason }),
    ...(isHttpStatus(backendStatus) && { backendStatus }),
  };
}

export function readMemoryRows(json: unknown): AccountMemoryRow[] | undefined {
  const rows = rowsOf(isPlainObject(json) ? json.results : undefined, MAX_ROWS);
  return rows?.map(({ id, title, summary }) => ({
    id: clip(id, 128),
    title: clip(title, 200),
    summary: clip(summary, 200),
  }));
}

interface AccessAnswer {
  authorized: boolean;
  configured: boolean;
  environments: AccessEnvironment[];
}

export function readAccess(json: unknown): AccessAnswer | undefined {
  const { authorized, configured, environments } = isPlainObject(json) ? json : {};
  const rows = rowsOf(environments, MAX_ROWS);
  // The outer flags must be real booleans, whereas a row's flags count as `false` unless they are
  // exactly `true`.
  if (typeof authorized !== "boolean" || typeof configured !== "boolean" || !rows) return undefined;
  return {
    authorized,
    configured,
    environments: rows.map((row) => ({
      id: clip(row.id, 128),
      name: clip(row.name, 128),
      authorized: row.authorized === true,
      configured: row.configured === true,
    })),
  };
}

/** Rows are taken as they come. With a project only its own are. */
export function readMemorySearch(json: unknown, projectId?: string): HostedMemorySearch {
  if (!isPlainObject(json) || !Array.isArray(json.results)) {
    return { ok: false, message: ACCOUNT_MESSAGES.rejected, candidates: [] };
  }
  // A missing `ok` counts as success, but an `error` object makes it a failure even beside `ok:
  // true`.
  const ok = json.ok !== false && !isPlainObject(json.error);
  // The cap comes before the project filter: with 150 rows, a match at position 120 is not found.
  return {
    ok,
    message: clip(json.message, 240) || (ok ? "" : "Memory unavailable"),
    candidates: json.results
      .slice(0, MAX_CANDIDATES)
      .filter(isPlainObject)
      .map(readCandidate)
      .filter(({ project }) => projectId === undefined || project === projectId),
  };
}

function readCandidate(row: Record<string, unknown>): HostedMemoryCandidate {
  return {
    id: clip(row.id, 128),
    project: clip(row.project, 128),
    kind: clip(row.kind, 64),
    title: clip(row.title, 200),
    summary: clip(row.summary, 2000),
    status: clip(row.status, 64),
    supersededBy: clip(row.supersededBy, 128),
    sourceType: clip(row.sourceType, 64),
    confidence: clip(row.confidence, 64),
    updatedAt: clip(row.updatedAt, 40),
    createdAt: clip(row.createdAt, 40),
    stale: row.stale === true,
    sensitive: row.sensitive === true,
  };
}

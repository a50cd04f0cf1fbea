/*
 * Sorts the ways in which a request to a server can fail into one error type with fixed
 * categories. `failedRequest` covers a web request that failed, `refusedStatus` an unwelcome HTTP
 * status, and `failureDetails` gets details out of any thrown value, so callers needn't check its
 * class.
 */
import type { WebFailure } from "../../../base/http-request";

/** Why a server gave no usable answer, for the log and for what happens next. */
export interface McpFailureDetails {
  /** Null when there was no answer. */
  httpStatus: number | null;
  /**
   * Says how the exchange failed, not what it means: a 401 is `http_status` here and
   * `authentication_required` below.
   */
  transportErrorCategory:
    | "http_status"
    | "timeout"
    | "dns"
    | "connection_reset"
    | "connection_refused"
    | "tls"
    | "network"
    | "unknown";
  protocolErrorCategory:
    | "authentication_required"
    | "insufficient_permissions"
    | "invalid_protocol_version"
    | "invalid_session_id"
    | "json_rpc_error"
    | "invalid_response"
    | "too_large"
    | null;
}

export class McpRequestError extends Error {
  override readonly name = "McpRequestError";
  readonly details: McpFailureDetails;

  constructor(details: Partial<McpFailureDetails>) {
    super("MCP server is unavailable.");
    // Given details are spread last and win over the defaults.
    this.details = {
      httpStatus: null,
      transportErrorCategory: "unknown",
      protocolErrorCategory: null,
      ...details,
    };
  }
}

export function failureDetails(error: unknown): McpFailureDetails {
  // The message of a foreign error isn't carried over; it counts as `unknown` without a status.
  return (error instanceof McpRequestError ? error : new McpRequestError({})).details;
}

export function refusedStatus(httpStatus: number): McpRequestError {
  // Any other status, such as 500, finds no entry and ends up as null.
  const categories = { 401: "authentication_required", 403: "insufficient_permissions" } as const;
  return new McpRequestError({
    httpStatus,
    transportErrorCategory: "http_status",
    protocolErrorCategory: categories[httpStatus as 401 | 403] ?? null,
  });
}

export function failedRequest({ failure, code = "" }: WebFailure): McpRequestError {
  if (failure === "too-large") return new McpRequestError({ protocolErrorCategory: "too_large" });
  const transportErrorCategory = failure === "network" ? categoryOf(code) : "timeout";
  return new McpRequestError({ transportErrorCategory });
}

function categoryOf(code: string): McpFailureDetails["transportErrorCategory"] {
  // `ETIMEDOUT` needs its own test because it doesn't contain `TIMEOUT`.
  if (code.includes("TIMEOUT") || code === "ETIMEDOUT") return "timeout";
  if (code === "ENOTFOUND" || code === "EAI_AGAIN") return "dns";
  if (code === "ECONNRESET" || code === "EPIPE") return "connection_reset";
  if (code === "ECONNREFUSED") return "connection_refused";
  // Matched by parts, since certificate errors have many codes: `CERT_HAS_EXPIRED` gives `tls`, an
  // empty or unknown code `network`.
  return /CERT|TLS|SSL|EPROTO|UNABLE_TO_/.test(code) ? "tls" : "network";
}

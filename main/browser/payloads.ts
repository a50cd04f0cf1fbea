/*
 * Turns untyped payloads about browser sessions into typed requests. Each parser demands an object
 * first, then a valid session id, then its own fields, and throws at the first that fails, so
 * callers never get half a request. The results are built from the checked fields alone; further
 * keys are dropped without an error.
 */
import { isPlainObject, isString } from "../../common/checks";
import type { BrowserGrants, ViewBounds } from "../../common/views";
import { normalizeBrowserUrl } from "../../common/web-address";

/**
 * The third group must begin with 1 to 5 and the fourth with 8, 9, a or b. Capitals pass here and
 * are lowered in sessionIdIn.
 */
const SESSION_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** Names a view. Further keys don't matter here. */
export function parseSessionId(payload: unknown): string {
  return sessionIdIn(requireObject(payload, "Invalid browser session"));
}

export function parseBrowserCreate(payload: unknown): { sessionId: string; url?: string } {
  const request = requireObject(payload, "Invalid browser create request");
  const sessionId = sessionIdIn(request);
  const { url } = request;
  // Only a missing url is fine; null goes on to the string check and is refused.
  if (url === undefined) return { sessionId };
  if (!isString(url)) throw new Error("Invalid browser url");
  return { sessionId, url };
}

export function parseBrowserNavigate(payload: unknown): { sessionId: string; url: string } {
  const request = requireObject(payload, "Invalid browser navigate request");
  const sessionId = sessionIdIn(request);
  // A value that isn't a string and an address that normalizes to nothing end in the same error.
  const url = isString(request.url) ? normalizeBrowserUrl(request.url) : undefined;
  if (url === undefined) throw new Error("Invalid browser url");
  return { sessionId, url };
}

export function parseBrowserGrant(payload: unknown): { sessionId: string } & BrowserGrants {
  const request = requireObject(payload, "Invalid browser session");
  const sessionId = sessionIdIn(request);
  const { shared, control } = request;
  // Both must be given: a missing one is refused, not taken for false.
  if (typeof shared !== "boolean" || typeof control !== "boolean") {
    throw new Error("Invalid browser grant");
  }
  return { sessionId, shared, control };
}

/**
 * Takes the error text first and returns the parser, so that callers choose the wording. A bad
 * session id keeps its own message.
 */
export const parseBounds =
  (refusal: string) =>
  (payload: unknown): { sessionId: string; bounds: ViewBounds } => {
    const request = requireObject(payload, refusal);
    const sessionId = sessionIdIn(request);
    const { x, y, width, height } = requireObject(request.bounds, refusal);
    if (isNumber(x) && isNumber(y) && isNumber(width) && isNumber(height)) {
      return { sessionId, bounds: { x, y, width, height } };
    }
    throw new Error(refusal);
  };

function requireObject(value: unknown, refusal: string): Record<string, unknown> {
  if (!isPlainObject(value)) throw new Error(refusal);
  return value;
}

/** In lower case, as the window layer has them. */
function sessionIdIn({ sessionId }: Record<string, unknown>): string {
  if (!isString(sessionId) || !SESSION_ID.test(sessionId)) {
    throw new Error("Invalid browser session id");
  }
  return sessionId.toLowerCase();
}

function isNumber(value: unknown): value is number {
  return typeof value === "number";
}

import { request } from "../../base/http-request";
import type { CorvendexFailure } from "../../common/account";
import { isPlainObject } from "../../common/checks";
import { parseUrl } from "../../common/url";
import { isPackaged } from "../core/build-facts";
import { ACCOUNT_SERVICE_ORIGIN } from "../core/outside-addresses";

const TIMEOUT_MS = 15_000;
const MAX_BYTES = 1024 * 1024;

export const TOKEN_PATH = "/app/oauth/token";
const MANAGE_PATH = "/app/account";
/** Nothing else is ever asked. In the last one stands a project's id. */
const ALLOWED_PATHS = [
  /^\/app\/oauth\/token$/,
  /^\/api\/vantor\/services\/status$/,
  /^\/api\/vantor\/memory\/search$/,
  /^\/api\/vantor\/access\/environments$/,
  /^\/api\/vantor\/memory\/projects\/(?!\.{1,2}\/)[\w.-]{1,128}\/context$/,
];

type TextPairs = Record<string, string>;

interface CorvendexRequest {
  origin: string;
  path: string;
  query?: TextPairs;
  /** Sent as the body; without one it is a GET. */
  form?: TextPairs;
  bearer?: string;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export interface CorvendexRefusal {
  ok: false;
  /** `origin`: refused here, and nothing was sent. `status`: an error that came as JSON. */
  kind: "origin" | "timeout" | "network" | "redirect" | "too-large" | "malformed" | "status";
  status?: number;
  json?: unknown;
}

export type CorvendexResult = { ok: true; json: unknown } | CorvendexRefusal;

/**
 * Where the account service is, or nothing for a setting that can't be used. In a checkout
 * `VANTOR_ACCOUNT_BASE_URL` can lead to a stand-in on this machine, and nowhere else: tokens are sent
 * there.
 */
export function resolveAccountOrigin(
  setting = isPackaged ? undefined : process.env.VANTOR_ACCOUNT_BASE_URL,
): string | undefined {
  if (!setting) return ACCOUNT_SERVICE_ORIGIN;
  const url = parseUrl(setting);
  if (!url || url.href !== `${url.origin}/`) return undefined;
  const isLoopback = url.protocol === "http:" && url.hostname === "127.0.0.1";
  return isLoopback || url.origin === ACCOUNT_SERVICE_ORIGIN ? url.origin : undefined;
}

/** The page where the user manages the account. */
export const accountManageUrl = (origin: string): string => origin + MANAGE_PATH;

/** Asks the account service once. Never throws, and follows no redirect. */
export async function corvendexRequest(options: CorvendexRequest): Promise<CorvendexResult> {
  const { path, query = {}, form, bearer, timeoutMs = TIMEOUT_MS, signal } = options;
  const url = parseUrl(path, options.origin);
  const isAllowed = ALLOWED_PATHS.some((allowed) => allowed.test(path));
  if (!isAllowed || url?.origin !== options.origin || url.pathname !== path) {
    return { ok: false, kind: "origin" };
  }
  for (const [key, value] of Object.entries(query)) url.searchParams.set(key, value);
  const answer = await request({
    url: url.href,
    headers: {
      accept: "application/json",
      ...(form && { "content-type": "application/x-www-form-urlencoded" }),
      ...(bearer !== undefined && { authorization: `Bearer ${bearer}` }),
    },
    ...(form && { method: "POST", body: new URLSearchParams(form).toString() }),
    timeoutMs,
    maxBytes: MAX_BYTES,
    ...(signal && { signal }),
  }).catch(() => undefined);
  // No header takes a token with a line break in it.
  if (!answer) return { ok: false, kind: "origin" };
  if ("failure" in answer) {
    return { ok: false, kind: answer.failure === "aborted" ? "timeout" : answer.failure };
  }
  const { status, text } = answer;
  if (status >= 300 && status < 400) return { ok: false, kind: "redirect" };
  let json: unknown;
  try {
    json = JSON.parse(text);
  } catch {
    return { ok: false, kind: "malformed", status };
  }
  return status >= 200 && status < 300
    ? { ok: true, json }
    : { ok: false, kind: "status", status, json };
}

/** The service's own word for what went wrong. Only plain ones are ever shown. */
function corvendexErrorCode(json: unknown): string | undefined {
  const error = isPlainObject(json) ? json.error : undefined;
  const code = isPlainObject(error) ? error.code : undefined;
  return typeof code === "string" && /^[a-z][a-z0-9_]{0,39}$/.test(code) ? code : undefined;
}

/** Nothing for a request that was never sent. */
export function corvendexFailureOf(refusal: CorvendexRefusal): CorvendexFailure | undefined {
  const { kind, status, json } = refusal;
  if (kind === "origin") return undefined;
  const code = corvendexErrorCode(json);
  return {
    category: kind === "status" ? "http" : kind,
    ...(status !== undefined && { status }),
    ...(code !== undefined && { code }),
  };
}

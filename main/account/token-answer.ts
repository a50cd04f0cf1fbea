import { isPlainObject, textOf } from "../../common/checks";
import { type TeamPolicyFields, verifyBundlePolicy } from "../security/team-policy";
import { parseTeamPolicyFields } from "../security/team-policy-fields";
import type { CorvendexRefusal, CorvendexResult } from "./account-client";
import { isAccountName } from "./account-file";
import { ACCOUNT_MESSAGES } from "./account-status";

const MAX_TOKEN_LENGTH = 4096;
const MAX_POLICY_LENGTH = 32 * 1024;
const isToken = textOf(1, MAX_TOKEN_LENGTH);

/** What comes with a sign-in and with every refresh. */
export interface TokenBundle {
  access: string;
  refresh: string;
  /** For the hosted memory. */
  memory?: string;
  displayName: string;
  organizationName: string;
  policyFields: TeamPolicyFields;
  /** The signed team policy, if the account has one. */
  policy?: string;
}

type TokenAnswer =
  | { kind: "tokens"; bundle: TokenBundle }
  /** All is well but the team policy, which must not be taken. */
  | { kind: "no-policy"; bundle: TokenBundle; message: string }
  /** The grant has come to its end. */
  | { kind: "expired"; message: string }
  /** The service can't be reached or is overloaded. */
  | { kind: "transient" }
  /** The service has said no to this account. */
  | { kind: "refused"; message: string }
  /** Something that no service should answer. */
  | { kind: "rejected"; message: string }
  /** It said yes, but what it sent can't be used. */
  | { kind: "unusable"; message: string };

const REFUSALS = new Map([
  ["org_suspended", ACCOUNT_MESSAGES.orgSuspended],
  ["organization_suspended", ACCOUNT_MESSAGES.orgSuspended],
  ["access_denied", ACCOUNT_MESSAGES.loginCanceled],
  ["login_canceled", ACCOUNT_MESSAGES.loginCanceled],
]);

const EXPIRIES = new Map<string, string>([
  ["timeout", ACCOUNT_MESSAGES.signInAgain],
  ["invalid_grant", ACCOUNT_MESSAGES.authorizationExpired],
  ["expired_token", ACCOUNT_MESSAGES.authorizationExpired],
]);

/** Reads what the token endpoint answers, which has a way of its own to tell errors. */
export function readTokenAnswer(result: CorvendexResult): TokenAnswer {
  if (!result.ok) return classifyTokenFailure(result);
  if (errorCode(result.json) !== "") {
    return classifyTokenFailure({ ...result, ok: false, kind: "status", status: 400 });
  }
  return parseTokens(result.json);
}

function classifyTokenFailure({ kind, status = 0, json }: CorvendexRefusal): TokenAnswer {
  if (kind === "network" || kind === "timeout") return { kind: "transient" };
  const rejected = { kind: "rejected", message: ACCOUNT_MESSAGES.rejected } as const;
  if (kind !== "status" && kind !== "malformed") return rejected;
  if (status >= 500 || [408, 425, 429].includes(status)) return { kind: "transient" };
  const code = errorCode(json);
  const expiry = EXPIRIES.get(code);
  if (expiry) return { kind: "expired", message: expiry };
  const refusal = REFUSALS.get(code);
  return refusal ? { kind: "refused", message: refusal } : rejected;
}

function errorCode(json: unknown): string {
  const error = isPlainObject(json) ? json.error : undefined;
  return typeof error === "string" ? error : "";
}

function parseTokens(json: unknown): TokenAnswer {
  const invalid = unusable(ACCOUNT_MESSAGES.failed);
  const tooLarge = unusable(ACCOUNT_MESSAGES.tooLarge);
  if (!isPlainObject(json) || json.token_type !== "Bearer" || json.expires_in !== 3600) {
    return invalid;
  }
  const { access_token: access, refresh_token: refresh, account } = json;
  if (!isToken(access) || !isToken(refresh) || !isPlainObject(account)) return invalid;

  const envelope = json.policy_envelope ?? undefined;
  const policy = isPlainObject(envelope) ? JSON.stringify(envelope) : envelope;
  if (policy !== undefined && (typeof policy !== "string" || policy.length < 2)) return invalid;

  const hosted = json.quorle ?? {};
  if (!isPlainObject(hosted)) return invalid;
  const token = hosted.access_token;
  const memory = typeof token === "string" && token !== "" ? token : undefined;
  if (memory !== undefined && memory.length > MAX_TOKEN_LENGTH) return tooLarge;

  const identity = parseIdentity(account);
  if (!identity) return unusable(ACCOUNT_MESSAGES.unverified);
  const bundle = { access, refresh, memory, ...identity };
  if (policy !== undefined && policy.length > MAX_POLICY_LENGTH) {
    return { kind: "no-policy", bundle, message: ACCOUNT_MESSAGES.tooLarge };
  }
  return verifyBundlePolicy(policy, identity.policyFields).ok
    ? { kind: "tokens", bundle: { ...bundle, policy } }
    : { kind: "no-policy", bundle, message: ACCOUNT_MESSAGES.unverified };
}

function unusable(message: string): TokenAnswer {
  return { kind: "unusable", message };
}

/** It came from the service itself, over a connection that only the service can answer. */
function parseIdentity(account: Record<string, unknown>) {
  const { display_name: displayName, organization_name: organizationName } = account;
  if (!isAccountName(displayName) || !isAccountName(organizationName)) return undefined;
  try {
    const policyFields = parseTeamPolicyFields(account);
    if (policyFields.organizationId === undefined) return undefined;
    return { displayName, organizationName, policyFields };
  } catch {
    return undefined;
  }
}

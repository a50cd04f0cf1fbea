import { isPlainObject, textOf, wholeNumber } from "../../common/checks";
import type { TeamPolicyFields } from "./team-policy";

const isId = textOf(1, 128);
const isVersion = wholeNumber(1, Number.MAX_SAFE_INTEGER);
const isPublicKey = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{64}$/i.test(value);

/** What the account service says of an organisation's policy. Throws for what can't be one. */
export function parseTeamPolicyFields(value: unknown): TeamPolicyFields {
  if (!isPlainObject(value)) throw new Error("Rejected team policy fields");
  return {
    organizationId: optional(value.organization_id, isId),
    policyId: optional(value.policy_id, isId),
    policyVersion: optional(value.policy_version, isVersion),
    signingKeyId: optional(value.signing_key_id, isId),
    signingPublicKey: optional(value.signing_public_key, isPublicKey),
  };
}

function optional<T>(value: unknown, check: (value: unknown) => value is T): T | undefined {
  if (value === undefined || value === null) return undefined;
  if (check(value)) return value;
  throw new Error("Rejected team policy fields");
}

/** Kept beside a stored policy, to tell later what it is bound to. */
export function teamPolicyBinding(fields: TeamPolicyFields): string {
  return JSON.stringify({
    organization_id: fields.organizationId,
    policy_id: fields.policyId,
    policy_version: fields.policyVersion,
    signing_key_id: fields.signingKeyId,
    signing_public_key: fields.signingPublicKey,
  });
}

export const readTeamPolicyFields = (binding: string): TeamPolicyFields =>
  parseTeamPolicyFields(JSON.parse(binding));

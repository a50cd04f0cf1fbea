import { rm } from "node:fs/promises";
import { join } from "node:path";
import { readTextIfPresent, writePrivateFileAtomic } from "../../base/atomic-file";
import { createSerialQueue } from "../../base/serial-queue";
import { isPlainObject } from "../../common/checks";
import type { PolicyDecision } from "../../common/settings";
import { BLOCK_ALL, POLICY_ACTION_IDS, type PolicyChoices } from "./policy-table";
import { type SignedPayload, verifySignedPayload } from "./signed-payload";

/** What the signed-in account says about its organisation's policy. */
export interface TeamPolicyFields {
  organizationId?: string;
  policyId?: string;
  policyVersion?: number;
  signingKeyId?: string;
  signingPublicKey?: string;
}

interface PolicyAssignment {
  organizationId: string;
  policyId: string;
  version: number;
}

interface TeamPolicy extends PolicyAssignment {
  decisions: PolicyChoices;
  signingKey: string;
}

type Refusal = Extract<SignedPayload, { ok: false }>["reason"] | "binding";
type TeamPolicyCheck = { ok: true; policy: TeamPolicy } | { ok: false; reason: Refusal };

const MAX_ENVELOPE_LENGTH = 32 * 1024;
const MAX_RULES = 128;

/** The policy service's names of actions, where they differ from ours. */
const SERVICE_NAMES: Record<string, string> = {
  "git.force": "git.force_push",
  "git.delete-remote": "git.delete_remote_branch",
  "filesystem.read": "filesystem.read_project",
  "filesystem.write": "filesystem.write_project",
  "filesystem.outside": "filesystem.outside_vantor",
  "database.discover": "database.select",
  "database.mutate": "database.update",
  "database.ddl": "database.schema",
  "database.grant": "database.admin",
  "shell.restart": "shell.write",
  "shell.install": "shell.package",
  "shell.disk": "shell.dangerous",
  "mcp.write": "mcp.modify",
};

const TEAM_ACTION_IDS = new Map(
  POLICY_ACTION_IDS
    // The service has no rule for it.
    .filter((actionId) => actionId !== "mcp.file_upload")
    .map((actionId) => [SERVICE_NAMES[actionId] ?? actionId, actionId]),
);

const DECISIONS = new Map<unknown, PolicyDecision>([
  ["ALLOW", "allow"],
  ["ASK", "ask"],
  ["BLOCK", "block"],
]);

/** Accepts exactly the policy that the account names, signed by the key that it names. */
export function verifyTeamPolicy(envelope: string, fields: TeamPolicyFields): TeamPolicyCheck {
  const { organizationId, policyId, policyVersion, signingKeyId, signingPublicKey } = fields;
  if (!signingKeyId || !signingPublicKey) return { ok: false, reason: "untrusted-key" };
  const key = { id: signingKeyId, publicKey: signingPublicKey };
  const signed = verifySignedPayload(envelope, MAX_ENVELOPE_LENGTH, key);
  if (!signed.ok) return signed;
  const assignment = parseAssignment(signed.payload);
  if (!assignment) return { ok: false, reason: "malformed" };
  const isBound =
    assignment.organizationId === organizationId &&
    assignment.policyId === policyId &&
    assignment.version === policyVersion;
  if (!isBound) return { ok: false, reason: "binding" };
  const decisions = parseRules(signed.payload.rules);
  if (!decisions) return { ok: false, reason: "malformed" };
  const signingKey = signingPublicKey.toLowerCase();
  return { ok: true, policy: { ...assignment, decisions, signingKey } };
}

function parseAssignment(payload: Record<string, unknown>): PolicyAssignment | undefined {
  const { kind, document, organization_id, policy_assignment: assignment } = payload;
  if (kind !== "team" || document !== "team_policy" || !isPlainObject(assignment)) return undefined;
  const { policy_id, version } = assignment;
  const isSound = isId(organization_id) && isId(policy_id) && Number.isSafeInteger(version);
  if (!isSound || (version as number) < 1) return undefined;
  return { organizationId: organization_id, policyId: policy_id, version: version as number };
}

/** Actions that are unknown here are passed over: the service may be newer. */
function parseRules(rules: unknown): PolicyChoices | undefined {
  if (!Array.isArray(rules) || rules.length < 1 || rules.length > MAX_RULES) return undefined;
  const decisions = new Map<string, PolicyDecision>();
  for (const rule of rules) {
    const { action_id, decision: word } = isPlainObject(rule) ? rule : {};
    const decision = DECISIONS.get(word);
    if (!isId(action_id) || !decision) return undefined;
    const actionId = TEAM_ACTION_IDS.get(action_id);
    if (actionId === undefined) continue;
    if (decisions.has(actionId)) return undefined;
    decisions.set(actionId, decision);
  }
  return decisions;
}

function isId(value: unknown): value is string {
  return typeof value === "string" && /^[^\0]{1,128}$/.test(value);
}

/**
 * Checks the policy that came with the account's tokens. An account with a policy must bring it,
 * one without must not.
 */
export function verifyBundlePolicy(
  envelope: string | undefined,
  fields: TeamPolicyFields,
): { ok: true; policy?: TeamPolicy } | { ok: false } {
  const isAssigned = fields.policyId !== undefined || fields.policyVersion !== undefined;
  if (!isAssigned) return { ok: envelope === undefined };
  return envelope === undefined ? { ok: false } : verifyTeamPolicy(envelope, fields);
}

type StoredTeamPolicy =
  | { state: "absent" }
  | { state: "invalid" }
  | { state: "valid"; policy: TeamPolicy; envelope: string };

/** Reads the account's fields back out of the text that it gave with a policy; may throw. */
type ReadTeamPolicyFields = (binding: string) => TeamPolicyFields;

/**
 * The account service decides which policy of the organisation counts, and which key signs it. Of one
 * policy under one key, an older version never comes back.
 */
function mayReplace(stored: StoredTeamPolicy, next: TeamPolicy, envelope: string): boolean {
  if (stored.state !== "valid") return true;
  const { policy } = stored;
  const isSamePolicy =
    policy.organizationId === next.organizationId &&
    policy.policyId === next.policyId &&
    policy.signingKey === next.signingKey;
  if (!isSamePolicy || next.version > policy.version) return true;
  return next.version === policy.version && envelope === stored.envelope;
}

export type TeamPolicyStore = ReturnType<typeof createTeamPolicyStore>;

/**
 * The organisation's policy in `team-policy.json`. It is read and verified anew for every decision,
 * and one that can't be verified blocks everything. So does any while there is no account to tell
 * what it must be bound to.
 */
export function createTeamPolicyStore(userDataRoot: string, readFields?: ReadTeamPolicyFields) {
  const path = join(userDataRoot, "team-policy.json");
  const inTurn = createSerialQueue();

  function check(binding: unknown, envelope: unknown): TeamPolicyCheck {
    if (!readFields || typeof binding !== "string" || typeof envelope !== "string") {
      return { ok: false, reason: "malformed" };
    }
    try {
      return verifyTeamPolicy(envelope, readFields(binding));
    } catch {
      return { ok: false, reason: "binding" };
    }
  }

  async function load(): Promise<StoredTeamPolicy> {
    try {
      const text = await readTextIfPresent(path);
      if (text === undefined) return { state: "absent" };
      const { binding, envelopeJson } = JSON.parse(text);
      const checked = check(binding, envelopeJson);
      if (checked.ok) return { state: "valid", policy: checked.policy, envelope: envelopeJson };
    } catch {
      // Whatever is wrong with the file, it may have held a rule.
    }
    return { state: "invalid" };
  }

  async function save(
    binding: string,
    envelopeJson: string,
  ): Promise<"saved" | "invalid" | "stale"> {
    const checked = check(binding, envelopeJson);
    if (!checked.ok) return "invalid";
    if (!mayReplace(await load(), checked.policy, envelopeJson)) return "stale";
    const body = `${JSON.stringify({ binding, envelopeJson })}\n`;
    await writePrivateFileAtomic(path, body, { soleWriter: true });
    return "saved";
  }

  return {
    load,
    save: (binding: string, envelope: string) => inTurn(() => save(binding, envelope)),
    clear: () => inTurn(() => rm(path, { force: true })),
    /** What the organisation has decided, by action. */
    async decisions(): Promise<PolicyChoices> {
      const stored = await load();
      if (stored.state === "valid") return stored.policy.decisions;
      return stored.state === "absent" ? new Map() : BLOCK_ALL;
    },
  };
}

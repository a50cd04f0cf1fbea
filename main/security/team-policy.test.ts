import { generateKeyPairSync, sign } from "node:crypto";
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { POLICY_ACTION_IDS } from "./policy-table";
import {
  createTeamPolicyStore,
  type TeamPolicyFields,
  verifyBundlePolicy,
  verifyTeamPolicy,
} from "./team-policy";

const { privateKey, publicKey } = generateKeyPairSync("ed25519");
const rawKey = Buffer.from(publicKey.export({ format: "jwk" }).x ?? "", "base64url").toString(
  "hex",
);

const fields: TeamPolicyFields = {
  organizationId: "org",
  policyId: "policy",
  policyVersion: 2,
  signingKeyId: "key 1",
  signingPublicKey: rawKey,
};

const RULES = [
  { action_id: "git.push", decision: "BLOCK" },
  { action_id: "filesystem.read_project", decision: "ASK" },
  { action_id: "newer.action", decision: "BLOCK" },
];

function policy(change: object = {}) {
  return {
    kind: "team",
    document: "team_policy",
    organization_id: "org",
    policy_assignment: { policy_id: "policy", version: 2 },
    rules: RULES,
    ...change,
  };
}

function signed(payload: object, change: object = {}) {
  const bytes = Buffer.from(JSON.stringify(payload));
  return JSON.stringify({
    schema_version: 1,
    key_id: "key 1",
    payload: bytes.toString("base64url"),
    signature: sign(null, bytes, privateKey).toString("base64url"),
    ...change,
  });
}

test("takes the rules that are known here", () => {
  const checked = verifyTeamPolicy(signed(policy()), fields);
  expect(checked.ok && [...checked.policy.decisions]).toEqual([
    ["git.push", "block"],
    ["filesystem.read", "ask"],
  ]);
});

const rule = (action_id: unknown, decision: string) => ({ rules: [{ action_id, decision }] });
const otherBytes = Buffer.from(JSON.stringify(policy({ rules: RULES.slice(1) })));

test.each([
  [
    "another payload than was signed",
    signed(policy(), { payload: otherBytes.toString("base64url") }),
    "bad-signature",
  ],
  [
    "a short signature",
    signed(policy(), { signature: Buffer.alloc(63).toString("base64url") }),
    "malformed",
  ],
  ["another key id", signed(policy(), { key_id: "key 2", payload: "?" }), "untrusted-key"],
  ["another form", signed(policy(), { schema_version: 2 }), "malformed"],
  ["too much", signed(policy()) + " ".repeat(32 * 1024), "too-large"],
  ["no JSON", "{", "malformed"],
  ["another kind of document", signed(policy({ kind: "user" })), "malformed"],
  ["another organisation", signed(policy({ organization_id: "org 2" })), "binding"],
  [
    "another version",
    signed(policy({ policy_assignment: { policy_id: "policy", version: 3 } })),
    "binding",
  ],
  ["no rules", signed(policy({ rules: [] })), "malformed"],
  [
    "too many rules",
    signed(policy({ rules: Array(129).fill({ action_id: "x", decision: "ASK" }) })),
    "malformed",
  ],
  ["an action twice", signed(policy({ rules: [RULES[0], RULES[0]] })), "malformed"],
  ["a word that is no decision", signed(policy(rule("git.push", "allow"))), "malformed"],
  ["a rule for nothing", signed(policy(rule(7, "ALLOW"))), "malformed"],
])("refuses %s", (_case, envelope, reason) => {
  expect(verifyTeamPolicy(envelope, fields)).toEqual({ ok: false, reason });
});

test.each<[string, string | undefined, TeamPolicyFields, boolean]>([
  ["policy and account agree", signed(policy()), fields, true],
  ["neither has a policy", undefined, { organizationId: "org" }, true],
  ["the account names none", signed(policy()), {}, false],
  ["the policy is missing", undefined, fields, false],
  ["the key is missing", signed(policy()), { ...fields, signingPublicKey: "" }, false],
])("a token bundle where %s", (_case, envelope, account, ok) => {
  expect(verifyBundlePolicy(envelope, account).ok).toBe(ok);
});

function store(root = temporaryFolder()) {
  const path = join(root, "team-policy.json");
  return { root, path, ...createTeamPolicyStore(root, (binding) => JSON.parse(binding)) };
}

async function storedPolicy() {
  const policies = store();
  expect(await policies.save(JSON.stringify(fields), signed(policy()))).toBe("saved");
  return policies;
}

test("governs from the next decision on, until it is cleared", async () => {
  const policies = store();
  expect((await policies.decisions()).size).toBe(0);
  await policies.save(JSON.stringify(fields), signed(policy()));
  expect((await policies.decisions()).get("git.push")).toBe("block");
  expect(statSync(policies.path).mode & 0o777).toBe(0o600);
  await policies.clear();
  expect((await policies.decisions()).size).toBe(0);
});

test("blocks everything when a byte was changed, or nobody can tell what it is bound to", async () => {
  const { root, path, decisions } = await storedPolicy();
  const blockAll = new Map(POLICY_ACTION_IDS.map((actionId) => [actionId, "block"]));
  expect(await createTeamPolicyStore(root).decisions()).toEqual(blockAll);

  const text = readFileSync(path, "utf8");
  for (const changed of [text.replace("key 1", "key 2"), text.replace("org", "orh"), "{}", ""]) {
    writeFileSync(path, changed);
    expect(await decisions()).toEqual(blockAll);
  }
  writeFileSync(path, text);
  expect((await decisions()).size).toBe(2);
});

test.each<[string, TeamPolicyFields, object, string]>([
  ["the very same", {}, {}, "saved"],
  ["other rules of the same version", {}, { rules: RULES.slice(1) }, "stale"],
  ["an older version", { policyVersion: 1 }, {}, "stale"],
  ["a newer version", { policyVersion: 3 }, {}, "saved"],
  ["another policy", { policyId: "other", policyVersion: 1 }, {}, "saved"],
  ["another organisation's", { organizationId: "org 2", policyVersion: 1 }, {}, "saved"],
  ["one that isn't bound", { organizationId: "org 2" }, { organization_id: "org" }, "invalid"],
])("a stored policy and then %s", async (_case, account, change, outcome) => {
  const policies = await storedPolicy();
  const bound = { ...fields, ...account };
  const document = policy({
    organization_id: bound.organizationId,
    policy_assignment: { policy_id: bound.policyId, version: bound.policyVersion },
    ...change,
  });
  expect(await policies.save(JSON.stringify(bound), signed(document))).toBe(outcome);
});

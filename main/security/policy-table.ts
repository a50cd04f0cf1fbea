/*
 * Holds the table of actions and works out what is allowed, asked about or blocked. Loading builds
 * the domains first, then an index of their rules by action id, which the lookups use. The
 * strictest of three holds: the table's floor, the team's choice, and the user's choice or else
 * the default. Floor and team also limit what the user is offered, so effectiveDecision and
 * choicesFor share policyRestriction and can't disagree about it.
 */
import { isOneOf } from "../../common/checks";
import { MCP_READ_AUTO_LABEL } from "../../common/mcp-policy-rows";
import type { PolicyDomain, PolicyDomainView, PolicyRule } from "../../common/security-policy";
import { POLICY_DECISIONS, type PolicyDecision } from "../../common/settings";

/** A chosen decision for some of the actions, by action id. */
export type PolicyChoices = ReadonlyMap<string, PolicyDecision>;

const NO_CHOICES: PolicyChoices = new Map();

/**
 * Only a description: rows that have it are decided like the others.
 */
const NEVER_ASKED = "No effect yet: nothing in Vantor asks for this.";
const READ_ALONE = "No effect yet: agents can only read from databases.";

/**
 * An id is made of domain and action, such as "git.commit". After a rename, choices kept under the
 * old id don't count for the new one, and the old id is blocked as unknown.
 */
export const POLICY_DOMAINS: readonly PolicyDomain[] = [
  domain("git", "Git", "Guarded", [
    ["status", "Status / diff / fetch", "allow", undefined, NEVER_ASKED],
    ["commit", "Commit / merge / rebase", "ask"],
    ["push", "Push", "ask", undefined, NEVER_ASKED],
    ["force", "Force push / reset hard", "block", "block", NEVER_ASKED],
    ["delete-remote", "Delete remote branch", "block", "block", NEVER_ASKED],
  ]),
  domain("filesystem", "Filesystem", "Controlled", [
    ["read", "Read", "allow"],
    ["write", "Create / write", "allow"],
    ["rename", "Rename / move", "ask"],
    ["delete", "Delete", "ask"],
    // One call with the exact path and content shown; general access is the row below.
    ["external_write", "Create one new file outside Vantor grants", "ask", "ask"],
    ["outside", "Read / write outside Vantor grants", "block", "block"],
  ]),
  domain("database", "Database", "Read-first", [
    ["discover", "Discover / SELECT", "allow"],
    ["mutate", "INSERT / UPDATE / DELETE", "ask", undefined, READ_ALONE],
    ["procedure", "Stored procedures", "ask", undefined, READ_ALONE],
    ["ddl", "CREATE / ALTER / DROP", "block", "block", READ_ALONE],
    ["grant", "GRANT / admin", "block", "block", READ_ALONE],
  ]),
  domain("shell", "Shell", "Ask-before-change", [
    ["inspect", "Read logs / inspect processes", "allow", undefined, NEVER_ASKED],
    ["restart", "Write / restart", "ask"],
    ["install", "Install packages", "ask", undefined, NEVER_ASKED],
    ["sudo", "Generic sudo", "block", "block", NEVER_ASKED],
    ["disk", "Firewall / reboot / disk", "block", "block", NEVER_ASKED],
  ]),
  domain("browser", "Browser", "Shared-by-user", [
    ["observe", "Observe shared browser tabs", "allow"],
    ["navigate", "Navigate shared browser tabs", "allow"],
    ["interact", "Interact with page elements", "ask"],
    ["script", "Execute arbitrary page script", "block", "block", NEVER_ASKED],
  ]),
  domain("agent", "Agent", "Controlled", [["subagent_spawn", "Spawn sub-agents", "allow"]]),
  domain("mcp", "MCP", "Controlled", [
    ["read", "Read-only tool", "allow"],
    [
      "read_auto",
      MCP_READ_AUTO_LABEL,
      // Off until the user switches it on. No floor, so that a team can only hold it back.
      "block",
      undefined,
      "Lets tools that Vantor has checked only read data on a verified connection, such as listing issues, run without asking. Needs Secret Safeguard on. Tools that return people or account details, and tools whose definition has changed, still ask. Your organization can keep this off.",
    ],
    ["write", "Create / modify", "ask"],
    ["file_upload", "Upload scoped file", "ask"],
    ["external", "External communication", "ask"],
    ["delete", "Delete / credential", "block", "block"],
    ["unknown", "Unknown tool", "ask", "ask"],
  ]),
];

/**
 * The floor comes before the description, so a row with a description and no floor needs undefined
 * in fourth place.
 */
type Row = [
  name: string,
  label: string,
  defaultDecision: PolicyDecision,
  hardDecision?: PolicyDecision | undefined,
  description?: string,
];

function domain(id: string, name: string, mode: string, rows: Row[]): PolicyDomain {
  // A row without a floor gets no hardDecision key at all, which policyRestriction reads as
  // "allow".
  const rules = rows.map(([action, label, defaultDecision, hardDecision, description]) => ({
    domain: id,
    actionId: `${id}.${action}`,
    label,
    defaultDecision,
    ...(hardDecision && { hardDecision }),
    ...(description && { description }),
  }));
  return { id, name, mode, rules };
}

/**
 * Has to come after POLICY_DOMAINS, which it reads while the module loads. Of two rows with one id
 * the later would win here, while the view would list both.
 */
const RULES = new Map(
  POLICY_DOMAINS.flatMap(({ rules }) => rules).map((rule) => [rule.actionId, rule]),
);

export const POLICY_ACTION_IDS: readonly string[] = [...RULES.keys()];

/** For an organisation's policy that can't be read. */
export const BLOCK_ALL: PolicyChoices = new Map(
  POLICY_ACTION_IDS.map((actionId) => [actionId, "block"]),
);

export function findPolicyRule(actionId: string): PolicyRule | undefined {
  return RULES.get(actionId);
}

export function isPolicyDecision(value: unknown): value is PolicyDecision {
  return isOneOf(value, POLICY_DECISIONS);
}

/** The list goes from the loosest to the strictest. */
const decisionRank = (decision: PolicyDecision) => POLICY_DECISIONS.indexOf(decision);

/**
 * Both must be in POLICY_DECISIONS: indexOf gives anything else -1, which ranks below "allow".
 */
export function stricterDecision(one: PolicyDecision, other: PolicyDecision): PolicyDecision {
  return decisionRank(other) > decisionRank(one) ? other : one;
}

/** What neither the user nor the organisation can loosen: the table's floor under the team's. */
function policyRestriction({ actionId, hardDecision = "allow" }: PolicyRule, team: PolicyChoices) {
  // No choice by the team counts as "allow" here, not as the default, because the user may loosen
  // a default. For git.force the floor "block" outweighs a team's "allow".
  return stricterDecision(hardDecision, team.get(actionId) ?? "allow");
}

/** An action that the table doesn't know is blocked. */
export function effectiveDecision(
  actionId: string,
  personal: PolicyChoices,
  team: PolicyChoices = NO_CHOICES,
): PolicyDecision {
  const rule = findPolicyRule(actionId);
  if (!rule) return "block";
  // The personal choice replaces the default and isn't compared with it: "allow" for git.commit,
  // whose default is "ask", gives "allow". With "ask" from the team the result is "ask".
  return stricterDecision(
    policyRestriction(rule, team),
    personal.get(actionId) ?? rule.defaultDecision,
  );
}

/** The user may choose looser than the default, never looser than the restriction. */
export function canTighten(
  actionId: string,
  decision: PolicyDecision,
  team: PolicyChoices = NO_CHOICES,
): boolean {
  const rule = findPolicyRule(actionId);
  // For an unknown action even "block" is refused, since there is no rule to change.
  return rule !== undefined && choicesFor(rule, team).includes(decision);
}

function choicesFor(rule: PolicyRule, team: PolicyChoices): PolicyDecision[] {
  // With "ask" as the restriction the slice starts at 1 and leaves "ask" and "block". The
  // strictest decision is always left.
  return POLICY_DECISIONS.slice(decisionRank(policyRestriction(rule, team)));
}

export function effectivePolicy(
  personal: PolicyChoices,
  team: PolicyChoices = NO_CHOICES,
): PolicyDomainView[] {
  // Builds new objects and leaves the table as it is. Inside the callback, domain is the rest of
  // the entry, not the function above.
  return POLICY_DOMAINS.map(({ rules, ...domain }) => ({
    ...domain,
    rules: rules.map((rule) => ({
      ...rule,
      effective: effectiveDecision(rule.actionId, personal, team),
      choices: choicesFor(rule, team),
    })),
  }));
}

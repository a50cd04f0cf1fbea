import { isOneOf } from "./checks";
import type { PolicyRuleView, SecurityPolicyView } from "./security-policy";
import { DECISION_LABELS, POLICY_DECISIONS, type PolicyDecision } from "./settings";

const MCP_POLICY_ROWS = [
  "mcp.external",
  "mcp.read",
  "mcp.write",
  "mcp.delete",
  "mcp.unknown",
] as const;

/** The user's consent to let tools run without asking that only read, as Vantor has checked. */
export const MCP_READ_AUTO_LABEL = "Automatically allow verified read tools";

/** Which decision governs an action, and who made it. */
export interface McpPolicyRow {
  actionId: (typeof MCP_POLICY_ROWS)[number];
  decision: (typeof DECISION_LABELS)[PolicyDecision];
  source: "Personal" | "Team Policy" | "Default" | "Unavailable";
}

/** Without a policy everything counts as blocked. */
export function resolvedMcpPolicyRows(
  policy: Pick<SecurityPolicyView, "domains"> | null | undefined,
): McpPolicyRow[] {
  const rules = policy?.domains.find(({ id }) => id === "mcp")?.rules ?? [];
  return MCP_POLICY_ROWS.map((actionId) => {
    const rule = rules.find((each) => each.actionId === actionId);
    return rule && isReadable(rule)
      ? { actionId, decision: DECISION_LABELS[rule.effective], source: sourceOf(rule) }
      : { actionId, decision: "Block", source: "Unavailable" };
  });
}

const isDecision = (value: unknown): value is PolicyDecision => isOneOf(value, POLICY_DECISIONS);

function isReadable({ effective, defaultDecision, choices }: PolicyRuleView) {
  return isDecision(effective) && isDecision(defaultDecision) && choices.some(isDecision);
}

function sourceOf(rule: PolicyRuleView): McpPolicyRow["source"] {
  const { effective, defaultDecision, hardDecision = "allow", choices } = rule;
  const [restriction = "block"] = choices;
  const isChosen = effective !== defaultDecision;
  if (isChosen && rank(effective) > rank(restriction)) return "Personal";
  if (rank(restriction) > rank(hardDecision)) return "Team Policy";
  return isChosen ? "Personal" : "Default";
}

/** The list goes from the loosest to the strictest. */
const rank = (decision: PolicyDecision) => POLICY_DECISIONS.indexOf(decision);

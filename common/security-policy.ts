import type { PolicyDecision } from "./settings";

/** One kind of action that agents can ask for. */
export interface PolicyRule {
  domain: string;
  /** `<domain>.<name>`, unique over all domains. */
  actionId: string;
  label: string;
  /** What holds while the user has chosen nothing. */
  defaultDecision: PolicyDecision;
  /** Nobody's choice can make the action less strict than this. */
  hardDecision?: PolicyDecision;
  description?: string;
}

export interface PolicyRuleView extends PolicyRule {
  effective: PolicyDecision;
  /** What the user may still choose. */
  choices: PolicyDecision[];
}

export interface PolicyDomain<Rule = PolicyRule> {
  id: string;
  name: string;
  mode: string;
  rules: readonly Rule[];
}

export type PolicyDomainView = PolicyDomain<PolicyRuleView>;

export interface SecurityPolicyView {
  domains: PolicyDomainView[];
  /** What any action outside the table gets. */
  unknown: "block";
  safeguard: {
    enabled: boolean;
    requiredByOrganization: boolean;
    /** The user's protected path patterns. */
    patterns: string[];
    organizationPatterns: string[];
    operation: "BLOCK" | "OFF";
  };
}

export interface PolicyPreference {
  actionId: string;
  decision: PolicyDecision;
}

/** A refusal is an answer, not a failure: the policy is then unchanged. */
export interface PolicyChangeResult {
  ok: boolean;
  message: string;
  policy: SecurityPolicyView;
}

export interface SafeguardSelfTestResult {
  ok: boolean;
  message: string;
}

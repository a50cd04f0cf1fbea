import type { PolicyDecision } from "../../common/settings";
import { stricterDecision } from "./policy-table";

/** Whether a provider can keep to the user's word about sub-agents. */
interface SubagentCapability {
  providerId: string;
  label: string;
  supported: boolean;
  /** The provider obeys a refusal. */
  denyEnforced: boolean;
  /** `per_job`: it can stop and ask once for each request. */
  ask: "per_job" | "none";
}

const CAPABILITIES: readonly SubagentCapability[] = [
  capability("openai-chatgpt", "Codex", { supported: true, denyEnforced: true, ask: "per_job" }),
  capability("claude", "Claude ACP", { denyEnforced: false }),
  capability("cursor", "Cursor ACP", { denyEnforced: false }),
  capability("openai-api", "OpenAI API"),
  capability("claude-api", "Claude API"),
];

function capability(
  providerId: string,
  label: string,
  known: Partial<SubagentCapability> = {},
): SubagentCapability {
  return { providerId, label, supported: false, denyEnforced: true, ask: "none", ...known };
}

export function subagentCapability(providerId: string): SubagentCapability {
  return (
    CAPABILITIES.find((each) => each.providerId === providerId) ??
    capability(providerId, providerId)
  );
}

/** The user's setting can only tighten what the security policy says. */
export function resolveSubagentPolicy(
  setting: PolicyDecision,
  securityDecision: PolicyDecision,
): PolicyDecision {
  return stricterDecision(setting, securityDecision);
}

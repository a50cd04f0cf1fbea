import type { PolicyDecision } from "../../common/settings";
import { stricterDecision } from "./policy-table";

interface TerminalProfile {
  id: string;
  enabled: boolean;
  agentPolicy: PolicyDecision;
}

/** A connection's commands follow its terminal profile, never more loosely than the policy. */
export function sshCommandDecision(
  profileId: string | null,
  profiles: readonly TerminalProfile[],
  globalDecision: PolicyDecision,
): PolicyDecision {
  const profile = profiles.find(({ id }) => id === profileId);
  return profile?.enabled ? stricterDecision(profile.agentPolicy, globalDecision) : "block";
}

/*
 * Checks that a command gets the stricter of the profile's and the global decision, and is blocked
 * without an enabled profile.
 */
import { expect, test } from "vitest";
import type { PolicyDecision } from "../../common/settings";
import { sshCommandDecision } from "./ssh-command-policy";

const profiles = [
  { id: "open", enabled: true, agentPolicy: "allow" },
  { id: "off", enabled: false, agentPolicy: "allow" },
] as const;

// "gone" matches no profile, and null stands for a connection without one.
test.each<[string | null, PolicyDecision, PolicyDecision]>([
  ["open", "ask", "ask"],
  ["open", "allow", "allow"],
  ["off", "allow", "block"],
  ["gone", "allow", "block"],
  [null, "allow", "block"],
])("profile %s under the decision %s: %s", (profileId, globalDecision, expected) => {
  expect(sshCommandDecision(profileId, profiles, globalDecision)).toBe(expected);
});

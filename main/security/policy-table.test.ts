/*
 * Checks how the table's default and floor, the team's choice and the user's combine, both in the
 * decision that holds and in the choices left to the user. Then it compares the whole view with
 * the table.
 */
import { expect, test } from "vitest";
import type { PolicyDecision } from "../../common/settings";
import { canTighten, effectiveDecision, effectivePolicy, POLICY_ACTION_IDS } from "./policy-table";

type Choice = PolicyDecision | undefined;

// With "block" from the user and "allow" from the team, git.commit is blocked, yet all three
// choices stay open: they depend on the floor and the team, not on what the user chose before.
test.each<[string, Choice, Choice, PolicyDecision, string]>([
  // action, the user's choice, the team's, what holds, what the user may choose
  ["git.status", undefined, undefined, "allow", "allow ask block"],
  ["git.commit", undefined, undefined, "ask", "allow ask block"],
  ["git.commit", "allow", undefined, "allow", "allow ask block"],
  ["git.commit", "allow", "ask", "ask", "ask block"],
  ["git.commit", "allow", "block", "block", "block"],
  ["git.commit", "block", "allow", "block", "allow ask block"],
  ["git.commit", undefined, "allow", "ask", "allow ask block"],
  ["git.force", "allow", "allow", "block", "block"],
  ["filesystem.external_write", undefined, undefined, "ask", "ask block"],
  ["filesystem.external_write", "allow", "allow", "ask", "ask block"],
  ["mcp.read_auto", undefined, "allow", "block", "allow ask block"],
  ["mcp.read_auto", "allow", undefined, "allow", "allow ask block"],
  ["mcp.read_auto", "allow", "block", "block", "block"],
  ["mcp.unknown", "allow", undefined, "ask", "ask block"],
  ["git.rebase", "allow", "allow", "block", ""],
])("%s: user %s, team %s", (actionId, personal, team, effective, choices) => {
  // Without a choice the Map gets undefined and stays empty, which is not the same as "allow": the
  // default then counts.
  const personalMap = new Map(personal && [[actionId, personal]]);
  const teamMap = new Map(team && [[actionId, team]]);
  expect(effectiveDecision(actionId, personalMap, teamMap)).toBe(effective);
  const offered = (["allow", "ask", "block"] as const).filter((decision) =>
    canTighten(actionId, decision, teamMap),
  );
  expect(offered.join(" ")).toBe(choices);
});

test("the view shows every action at its default until somebody chooses", () => {
  const domains = effectivePolicy(new Map());
  const rules = domains.flatMap(({ rules }) => rules);
  expect(domains.map(({ name }) => name)).toEqual([
    "Git",
    "Filesystem",
    "Database",
    "Shell",
    "Browser",
    "Agent",
    "MCP",
  ]);
  // An id used twice would be once in POLICY_ACTION_IDS and twice here, and fail.
  expect(rules.map(({ actionId }) => actionId)).toEqual(POLICY_ACTION_IDS);
  expect(rules).toHaveLength(33);
  // This holds as long as no floor is stricter than the default of its row.
  expect(rules.every(({ effective, defaultDecision }) => effective === defaultDecision)).toBe(true);
});

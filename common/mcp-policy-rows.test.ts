/*
 * Checks how resolvedMcpPolicyRows names the decision on a rule and who made it. Its helper wraps
 * a single mcp.write rule in a minimal policy and reads back index 2, the place of mcp.write in
 * the fixed order of rows.
 */
import { expect, test } from "vitest";
import { resolvedMcpPolicyRows } from "./mcp-policy-rows";
import type { PolicyDecision } from "./settings";

function row(
  effective: PolicyDecision,
  defaultDecision: PolicyDecision,
  choices: PolicyDecision[],
  hardDecision?: PolicyDecision,
) {
  const action = { domain: "mcp", actionId: "mcp.write", label: "" };
  const rule = { ...action, effective, defaultDecision, choices };
  // Without a hardDecision the key stays absent, so sourceOf falls back to "allow" and a stricter
  // first choice can count as the team's.
  const rules = [{ ...rule, ...(hardDecision && { hardDecision }) }];
  const domains = [{ id: "mcp", name: "MCP", mode: "", rules }];
  const { decision, source } = resolvedMcpPolicyRows({ domains })[2] ?? {};
  return `${decision}, ${source}`;
}

test("tells who has decided", () => {
  expect(row("ask", "ask", ["ask", "block"], "ask")).toBe("Ask, Default");
  expect(row("block", "ask", ["block"])).toBe("Block, Team Policy");
  expect(row("ask", "allow", ["allow", "ask", "block"])).toBe("Ask, Personal");
  expect(row("allow", "ask", ["allow", "ask", "block"])).toBe("Allow, Personal");
  expect(row("block", "allow", ["ask", "block"])).toBe("Block, Personal");
  expect(resolvedMcpPolicyRows(null).map(({ source }) => source)).toEqual(
    Array(5).fill("Unavailable"),
  );
});

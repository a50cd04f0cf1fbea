/*
 * Checks how tool rows take their decision from the policy, and the texts, counts and filters
 * built on them. The helpers make a policy, a connection policy and a tool with plain defaults, so
 * each case names only what it changes.
 */
import { expect, test } from "vitest";
import type { McpConnectionPolicy, McpToolSummary } from "../../common/mcp-connections";
import type { SecurityPolicyView } from "../../common/security-policy";
import type { PolicyDecision } from "../../common/settings";
import {
  filterMcpToolRows,
  mcpResetConfirmation,
  mcpResetScope,
  mcpToolCaption,
  mcpToolCountChips,
  mcpToolEffective,
  mcpToolRows,
} from "./tool-permission-rows";

/**
 * The default decision equals the effective one unless given. Where they differ, as for
 * mcp.unknown with block against ask, the cases below expect the words "your setting".
 */
const rule = (actionId: string, effective: PolicyDecision, defaultDecision = effective) => ({
  actionId,
  effective,
  defaultDecision,
  domain: "mcp",
  label: actionId,
  choices: ["allow", "ask", "block"],
});
/**
 * Only the decision for outside servers varies. Its default is ask, so "ask" counts as the default
 * and "block" as the user's own setting.
 */
const policyWith = (external: PolicyDecision) =>
  ({
    domains: [
      {
        id: "mcp",
        name: "MCP",
        mode: "Controlled",
        rules: [
          rule("mcp.read", "allow"),
          rule("mcp.write", "ask"),
          rule("mcp.delete", "block"),
          rule("mcp.unknown", "block", "ask"),
          rule("mcp.external", external, "ask"),
        ],
      },
    ],
  }) as unknown as SecurityPolicyView;
/**
 * Allowing outside servers makes that rule the freest, so the rule for the tool's own kind
 * decides.
 */
const policy = policyWith("allow");

/**
 * A connection that adds nothing of its own to the policy.
 */
const inherit: McpConnectionPolicy = {
  read: "inherit",
  write: "inherit",
  delete: "inherit",
  unknown: "inherit",
};
const tool = (part: Partial<McpToolSummary>): McpToolSummary => ({
  name: "tool",
  action: "mcp.read",
  enabled: true,
  classifiedByUser: false,
  ...part,
});

// The connection may tighten but not loosen. Its ask turns an allowed read into Ask, yet leaves a
// blocked delete at Block. Where it asks for what already holds, as for write with ask, the
// connection is not named as the cause.
test.each<[Partial<McpToolSummary>, Partial<McpConnectionPolicy>, string]>([
  [{}, {}, "Allow"],
  [{}, { read: "ask" }, "Ask (this connection)"],
  [{ action: "mcp.write" }, {}, "Ask · Execute mode only"],
  [{ action: "mcp.write" }, { write: "ask" }, "Ask · Execute mode only"],
  [{ action: "mcp.write" }, { write: "block" }, "Block (this connection)"],
  [{ action: "mcp.delete" }, { delete: "ask" }, "Block"],
  [{ action: "mcp.unknown" }, { unknown: "block" }, "Block (your setting)"],
  [{ enabled: false }, {}, "off, not offered to the agent"],
])("a tool with %j on a connection with %j: %s", (part, own, wanted) => {
  const [row] = mcpToolRows([tool(part)], policy);
  expect(row && mcpToolEffective(row, { ...inherit, ...own })).toBe(`Effective: ${wanted}`);
});

test.each<[PolicyDecision, string]>([
  ["ask", "Ask"],
  ["block", "Block (your setting)"],
])("a tool is no freer than outside servers as a whole: %s", (external, wanted) => {
  // Read alone is allowed, but the rule for outside servers is stricter and replaces it. The
  // caption must then not promise a run without asking, even for a Read set by the user.
  const [row] = mcpToolRows([tool({ classifiedByUser: true })], policyWith(external));
  expect(row && mcpToolEffective(row, inherit)).toBe(`Effective: ${wanted}`);
  expect(row && mcpToolCaption(row)).not.toContain("without asking");
});

test("without a policy nothing runs, and the policy gets no blame for it", () => {
  const rows = mcpToolRows([tool({})], null);
  expect(rows.map((row) => mcpToolEffective(row, inherit))).toEqual([
    "Effective: Block (policy unavailable)",
  ]);
  // The tool is blocked for want of a policy, so it must not be counted as blocked by one.
  expect(mcpToolCountChips(rows)).toContain("0 blocked by policy");
});

test("counts and filters tools by what holds for them", () => {
  const rows = mcpToolRows(
    [
      tool({ name: "List_Issues" }),
      tool({ name: "delete_issue", action: "mcp.delete" }),
      tool({ name: "delete_all", action: "mcp.delete", enabled: false }),
    ],
    policy,
  );
  // A disabled tool counts only as disabled, so delete_all is missing from both Delete and
  // blocked. An enabled one can count twice: delete_issue is the one Delete and also the one
  // blocked.
  expect(mcpToolCountChips(rows)).toEqual([
    "1 Read",
    "0 Write",
    "1 Delete",
    "0 Unknown",
    "1 Disabled",
    "1 blocked by policy",
  ]);
  const names = (query: string, filter: string) =>
    filterMcpToolRows(rows, query, filter).map(({ name }) => name);
  // The query is trimmed and its case ignored; delete_all is left out because its name lacks
  // "issue".
  expect(names(" ISSUE ", "all")).toEqual(["List_Issues", "delete_issue"]);
  expect(names("", "mcp.delete")).toEqual(["delete_issue"]);
  expect(names("", "blocked")).toEqual(["delete_issue"]);
  expect(names("", "disabled")).toEqual(["delete_all"]);
});

test("says how a tool came to its kind, and what a reset gives back", () => {
  const rows = mcpToolRows(
    [
      tool({ action: "mcp.write", pending: true }),
      tool({ action: "mcp.write", classifiedByUser: true }),
      tool({ action: "mcp.unknown", classifiedByUser: true, readNeedsReapproval: true }),
    ],
    policy,
  );
  // A Write set by the user needs no words. The third tool is also classified by the user, but the
  // lost Read is what has to be told.
  expect(rows.map(mcpToolCaption)).toEqual([
    "Waiting for Vantor to check this connection again. Treated as Write until then.",
    "",
    expect.stringMatching(/^Your Read no longer applies/),
  ]);
  // Of the first two rows only the second was classified by the user, hence one tool in the
  // singular. The ask for read adds the approval policy.
  expect(mcpResetConfirmation(mcpResetScope(rows.slice(0, 2), { ...inherit, read: "ask" }))).toBe(
    "Reset 1 tool classification and this connection's approval policy to Vantor's defaults? Tools you turned off stay off, and your Global Policy is not changed.",
  );
});

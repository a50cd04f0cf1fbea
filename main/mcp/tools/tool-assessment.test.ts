/*
 * Checks assessMcpTool on names, hints, descriptions and schemas, with kind and confidence joined
 * into one expected string. Each row also makes sure that no assessment ends in mcp.read. A last
 * test feeds in a huge description to guard the running time.
 */
import { expect, test } from "vitest";
import { assessMcpTool } from "./tool-assessment";

const text = { type: "string" };
/**
 * A selector such as operation counts toward a gateway only when it is required, so rows can name
 * the required arguments.
 */
const withArguments = (properties: object, required: string[] = []) => ({
  inputSchema: { type: "object", properties, required },
});

// The place of the verb decides some rows: in issue_get_comments the third word is tried before
// the second, and "comments" without its s is a write verb. Destructive words count anywhere,
// hence get_reset_status. An argument params without a type is no free form, so that row stays a
// read.
test.each<[string, object, string]>([
  ["list_issues", { annotations: { readOnlyHint: true } }, "read high"],
  ["issueList", {}, "read medium"],
  ["getHTMLPage", {}, "read medium"],
  ["whoami", {}, "read medium"],
  ["get_user", {}, "sensitive_read medium"],
  ["issue_get_comments", {}, "write high"],
  ["create-issue", { annotations: { readOnlyHint: true } }, "write high"],
  ["get_or_create_issue", {}, "write high"],
  ["run_and_update", {}, "write high"],
  ["delete_issue", {}, "destructive high"],
  ["deletes_issue", {}, "destructive high"],
  ["get_reset_status", {}, "destructive high"],
  ["fetch_and_delete", {}, "destructive high"],
  ["run_query", {}, "unknown medium"],
  ["frobnicate", {}, "unknown low"],
  ["frobnicate", { annotations: { destructiveHint: true } }, "destructive low"],
  // What a server says about a read tool can only make it look worse.
  ["get_issue", { annotations: { readOnlyHint: false } }, "unknown low"],
  ["get_issue", { annotations: { destructiveHint: true } }, "destructive low"],
  ["get_issue", { annotations: { openWorldHint: true } }, "unknown low"],
  ["get_issue", { description: "Permanently removes it" }, "unknown low"],
  ["get_issue", { description: "Archives the issue. Then shows it." }, "unknown low"],
  ["get_issue", { description: "Shows the issue. Updates nothing." }, "read medium"],
  // Arguments can make it do anything.
  ["get_data", withArguments({ sql: text }), "unknown medium"],
  ["get_data", withArguments({ operation: text, params: {} }, ["operation"]), "read medium"],
  [
    "get_data",
    withArguments({ operation: text, params: { type: "object" } }, ["operation"]),
    "unknown medium",
  ],
  ["get_page", withArguments({ url: { ...text, description: "URL to fetch" } }), "unknown medium"],
  ["get_page", withArguments({ url: { ...text, description: "URL of the page" } }), "read medium"],
])("%s with %o", (name, definition, expected) => {
  const { kind, confidence, action } = assessMcpTool({ name, ...definition });
  expect(`${kind} ${confidence}`).toBe(expected);
  // Nothing is Read on the word of a server.
  expect(action).not.toBe("mcp.read");
});

test("reads a description of capitals without end in a moment", () => {
  // There is no full stop or space in it, so the whole text passes through nameWords as a single
  // word, which is no verb and leaves the kind alone.
  const { kind } = assessMcpTool({ name: "get_issue", description: "A".repeat(500_000) });
  expect(kind).toBe("read");
});

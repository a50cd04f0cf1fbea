/*
 * Drives the call dispatcher with fake connections, decisions and tools, and checks the text that
 * comes back, which tools ran, and what the user was asked or told. The helper at the centre opens
 * one dispatcher per test and hands out its mutable state. The connections map keeps the record
 * from the opening, while the live checks read the state anew. A test that replaces the record
 * after opening therefore plays a change made during a turn.
 */
import { expect, test } from "vitest";
import type { AgentNotice } from "../../../common/agent-events";
import type { ApprovalOutcome } from "../../../common/approvals";
import type { PolicyDecision } from "../../../common/settings";
import type { McpAttachedTool } from "../attachments";
import { type McpConnectionRecord, newConnection } from "../connection-record";
import { mcpServerIdentity } from "../tools/server-identity";
import { decideAutoClassification, userProvenance } from "../tools/tool-action";
import { type ApprovalQuestion, createCallDispatch, type DispatchInput } from "./call-dispatch";

/**
 * Its one property is a string and further keys are not forbidden, so `{ query: 1 }` is refused
 * while `{ options: ... }` gets as far as the gate.
 */
const inputSchema = { type: "object", properties: { query: { type: "string" } } };

/**
 * The action given here is what the attachment reports. The dispatcher lays the action from the
 * connection's catalog over it, so `get_issue` counts as a Read although it is listed below as
 * unknown.
 */
function toolOf(name: string, action: McpAttachedTool["action"]): McpAttachedTool {
  return {
    serverId: "1",
    name,
    action,
    kind: "read",
    confidence: "high",
    inputSchema,
    definitionHash: "a",
    definitionComplete: true,
  };
}
/**
 * The order counts: a later test takes `save_issue` out of the catalog by its index, 2.
 */
const tools = [
  toolOf("list_issues", "mcp.unknown"),
  toolOf("get_issue", "mcp.unknown"),
  toolOf("save_issue", "mcp.write"),
  toolOf("prepare_file_upload", "mcp.write"),
];

/** A connection to Linear, where the user has made `get_issue` a Read. */
function linear(change: Partial<McpConnectionRecord> = {}): McpConnectionRecord {
  const url = "https://mcp.linear.app/mcp";
  const record = {
    ...newConnection({
      id: "1",
      name: "Work",
      transport: "http",
      command: null,
      url,
      projectId: null,
      enabled: true,
      tokenName: null,
    }),
    serviceId: "linear",
    alias: "_work",
  };
  // The catalog is worked out after the record, because the server's identity, which the
  // classification needs, is taken from the record.
  const toolCatalog = tools.map((tool) => {
    const entry = { name: tool.name, title: tool.name, enabled: true };
    const decision = decideAutoClassification(tool, mcpServerIdentity(record), undefined);
    return tool.name === "get_issue"
      ? {
          ...entry,
          action: "mcp.read" as const,
          actionOverridden: true as const,
          provenance: userProvenance(decision.observed),
        }
      : { ...entry, ...decision };
  });
  // The change comes last, so a test can replace even the catalog that was just built, for example
  // with an empty one.
  return { ...record, toolCatalog, ...change };
}

const DECISIONS: Record<string, PolicyDecision> = {
  "mcp.external": "allow",
  "mcp.read": "allow",
  "mcp.write": "ask",
  "mcp.unknown": "ask",
};

/**
 * Both parameters are laid over working defaults: `change` replaces whole members of the input,
 * `decisions` single entries of the policy. Without either, Reads run and Writes and unknown tools
 * ask.
 */
function open(change: Partial<DispatchInput> = {}, decisions: typeof DECISIONS = {}) {
  const state = {
    record: linear(),
    decisions: { ...DECISIONS, ...decisions },
    answer: "allow" as ApprovalOutcome,
  };
  const asked: ApprovalQuestion[] = [];
  const ran: string[] = [];
  const notices: AgentNotice[] = [];
  const session = new AbortController();
  const dispatch = createCallDispatch(
    {
      providerId: "claude",
      mode: "execute",
      autoRead: {},
      vaultUnlocked: () => true,
      attachments: {
        tools: () => tools,
        async callTool(_id, name) {
          ran.push(name);
          // Every answer carries a signed address, so a test sees at once whether the query was
          // taken out.
          return { ok: true, text: `${name} ran, see https://uploads.linear.app/a?sig=1` };
        },
      },
      connections: new Map([["1", state.record]]),
      live: {
        // Read at the time of the call, unlike the map above, which holds on to the first record.
        connection: async () => state.record,
        isAuthorized: async ({ enabled }) => enabled,
        // With automatic Read off, `list_issues` stays unknown and has to ask.
        autoRead: async () => ({ optIn: "block", safeGuardEnabled: true }),
        mayOptInToAutoRead: async () => true,
        // An id without an entry counts as blocked, so a test can't pass by way of an action it
        // forgot to list.
        decision: async (id) => state.decisions[id] ?? "block",
        blockSource: async () => "organization",
      },
      checkResult: async () => undefined,
      async approve(question) {
        asked.push(question);
        return state.answer;
      },
      uploadFile: async () => ({ ok: true, text: "uploaded" }),
      onDispatch: () => undefined,
      onNotice: (notice) => notices.push(notice),
      ...change,
    },
    session.signal,
  );
  async function call(tool_name: string, args: object = {}) {
    const request = { connection_alias: "_work", tool_name, arguments: args };
    return (await dispatch.call("vantor_mcp", request)).text;
  }
  return { dispatch, call, state, asked, ran, notices, session };
}

// `get_issue` meets allow for both the external and the Read decision, so nobody is asked.
// `save_issue` meets ask. A denial and a question left open must give different texts, and neither
// may run the tool.
test("asks where a decision says so, and runs what the user has allowed", async () => {
  const { call, asked, ran, state } = open();
  expect(await call("get_issue")).toContain("get_issue ran");
  expect(asked).toEqual([]);
  expect(await call("save_issue")).toContain("save_issue ran");
  expect(asked).toMatchObject([{ action: "mcp.write", connection: "#_work", perCall: false }]);
  state.answer = "block";
  expect(await call("list_issues")).toContain("declined");
  state.answer = "timed_out";
  expect(await call("list_issues")).toContain("still open");
  expect(ran).toEqual(["get_issue", "save_issue"]);
});

// The tool is a Read, but `include_secrets` raises this one call to unknown, whose decision is
// ask. `perCall` tells the card that the arguments are the cause, not the tool.
test("a Read that asks for more than it should is asked for each time", async () => {
  const { call, asked } = open();
  expect(await call("get_issue", { options: { include_secrets: true } })).toContain("ran");
  expect(asked).toMatchObject([{ action: "mcp.unknown", perCall: true }]);
});

/**
 * The record in a case is what the live check finds, not what the turn began with. The last number
 * is how many notices the user gets after two identical calls.
 */
type Case = [
  tool: string,
  input: Partial<DispatchInput>,
  decisions: typeof DECISIONS,
  record: Partial<McpConnectionRecord>,
  answer: string,
  notices: 0 | 1,
];

// Rows with 1 are policy blocks, which the user is told of. Those with 0 end as a missing
// authorization, an upload redirect, an unknown name or a locked vault, and these reach just the
// agent.
test.each<Case>([
  ["save_issue", { mode: "plan" }, {}, {}, "only runs in Execute mode", 1],
  ["list_issues", { mode: "ask" }, {}, {}, '"Automatically allow verified read tools"', 1],
  ["save_issue", {}, { "mcp.write": "block" }, {}, "Your organization's Vantor policy blocks", 1],
  ["get_issue", {}, { "mcp.external": "block" }, {}, "Your organization's Vantor policy blocks", 1],
  [
    "save_issue",
    {},
    {},
    {
      policyOverrides: { read: "inherit", write: "block", delete: "inherit", unknown: "inherit" },
    },
    "This connection's policy blocks",
    1,
  ],
  ["save_issue", {}, {}, { toolCatalog: [] }, "MCP tool was not run.", 0],
  ["save_issue", {}, {}, { enabled: false }, "MCP tool was not run.", 0],
  ["prepare_file_upload", {}, {}, {}, 'prepare_tool_name "prepare_file_upload"', 0],
  ["find_issue", {}, {}, {}, "Related tools: get_issue, save_issue.", 0],
  ["get_issue", { vaultUnlocked: () => false }, {}, {}, "Unlock your Keyring", 0],
])("%s is refused with %o %o %o", async (tool, input, decisions, record, text, told) => {
  const { call, state, ran, notices } = open(input, decisions);
  // Set after opening, so the dispatcher still knows the tool from its first record and the
  // refusal has to come from the live check. With an empty catalog from the start, the answer
  // would be that the tool is unknown.
  state.record = linear(record);
  expect(await call(tool)).toContain(text);
  expect(ran).toEqual([]);
  await call(tool);
  // The user is told only once.
  expect(notices).toHaveLength(told);
});

// The answer is allow, but while the question was open the saved action went from Write to
// unknown. The second check compares it with the one saved at the first and refuses.
test("an approval holds only for the tool as it was then", async () => {
  const { call, state, ran, session } = open({
    async approve() {
      const entry = { ...linear().toolCatalog[2], action: "mcp.unknown" as const };
      state.record = linear({ toolCatalog: [entry as (typeof state.record.toolCatalog)[0]] });
      return "allow";
    },
  });
  expect(await call("save_issue")).toContain("changed while it was waiting");
  // Ending the session is enough to refuse a tool that needs no approval.
  session.abort();
  expect(await call("get_issue")).toContain("no longer active");
  expect(ran).toEqual([]);
});

// The check is given three texts: it passes the first, names a rule for the second and throws on
// the third. A check that fails has to withhold the result just as a match does, though it has no
// rule to name.
test("takes signatures out of a result, and holds back what is protected", async () => {
  const seen: string[] = [];
  const { call, dispatch } = open({
    async checkResult(text) {
      seen.push(text);
      if (text.startsWith("save")) return [{ ruleId: "content.jwt", fieldPath: "$.a" }];
      if (text === "uploaded") throw new Error("No settings");
      return undefined;
    },
  });
  expect(await call("get_issue")).toBe("get_issue ran, see https://uploads.linear.app/a");
  expect(await call("save_issue")).toBe(
    "MCP result was blocked by Dozo Zodod (content.jwt at $.a). The tool ran and its action may have completed; verify with a read-only call before retrying.",
  );
  const upload = {
    connection_alias: "_work",
    prepare_tool_name: "prepare_file_upload",
    file_path: "a.txt",
    content_type: "text/plain",
    arguments: {},
  };
  const answer = await dispatch.call("vantor_mcp_file_upload", upload);
  expect(answer).toMatchObject({ ok: false, text: expect.stringContaining("Dozo Zodod.") });
  // The check must see the text after the signature was removed, or it would judge something the
  // agent never gets.
  expect(seen[0]).not.toContain("sig=");
});

// The warning belongs to calls that may have changed something. A Write that was cancelled or
// answered with too much gets it. An ordinary failure of ten letters is passed on as it is, and a
// cancelled Read, which can be repeated without harm, gets none.
test("warns that a tool has run whose answer was too long, or came too late", async () => {
  const answers = ["Cancelled", "x".repeat(10), `{"body":"${"x".repeat(16_000)}"}`];
  const callTool = async () => ({ ok: false, text: answers.shift() ?? "Cancelled" });
  const { call } = open({ attachments: { tools: () => tools, callTool } });
  const warning = "The tool ran and its action may have completed";
  expect(await call("save_issue")).toContain(`Cancelled. ${warning}`);
  expect(await call("save_issue")).toBe("x".repeat(10));
  expect(await call("save_issue")).toMatch(new RegExp(`^result_too_large.*${warning}`));
  expect(await call("get_issue")).toBe("Cancelled");
});

// A schema request names its target inside the arguments and runs no tool. `issue` matches no name
// exactly, so it brings suggestions instead of a schema.
test("gives a tool's schema, and refuses what no schema allows", async () => {
  const { call, dispatch } = open();
  expect(JSON.parse(await call("__schema__", { tool_name: "get_issue" }))).toEqual({
    tool_name: "get_issue",
    input_schema: inputSchema,
  });
  expect(await call("__schema__", { tool_name: "issue" })).toContain("Related tools:");
  expect(await call("get_issue", { query: 1 })).toContain("Expected {query:string}.");
  const [tool] = dispatch.tools();
  expect(tool?.description).toContain("#_work/save_issue (mcp.write) arguments {query:string}");
  // The extra key `more` lies beside the arguments, not in them, so the request itself is refused
  // before any tool is looked up.
  const request = { connection_alias: "_work", tool_name: "get_issue", arguments: {}, more: 1 };
  expect((await dispatch.call("vantor_mcp", request)).text).toContain("must include only");
});

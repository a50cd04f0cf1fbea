/*
 * Builds the list of tool descriptors for one turn from the optional parts of its environment.
 * Workspace, git and memory tools are listed in every case; the others follow when their part is
 * present, and browser control also needs the control flag. The browser, SSH and query descriptors
 * are built here once, when the module loads, and the rest are imported. The list only announces
 * tools: the move, external-write, SSH and query clients check their own part again when they are
 * called.
 */
import { changing, type ToolDescriptor, text, texts, tool } from "../../common/tool-descriptor";
import {
  externalWriteToolDescriptor,
  gitToolDescriptors,
  memoryToolDescriptors,
  moveToolDescriptor,
  workspaceToolDescriptors,
} from "../../common/workspace-tools";
import type { ToolEnvironment } from "./tool-environment";

/** The tools that the turn's agent is told of. */
export function offeredTools({
  move,
  externalWrite,
  browser,
  ssh,
  query,
}: ToolEnvironment): ToolDescriptor[] {
  // Git and memory tools stay in the list even without a memory endpoint, and calling them then
  // gives a refusal. New optional tools belong at the end, since the tests expect the fixed ones
  // first and in this order.
  return [
    ...workspaceToolDescriptors,
    ...gitToolDescriptors,
    ...memoryToolDescriptors,
    ...(move ? [moveToolDescriptor] : []),
    ...(externalWrite ? [externalWriteToolDescriptor] : []),
    ...(browser ? [BROWSER_TOOL] : []),
    ...(browser?.control ? [BROWSER_CONTROL_TOOL] : []),
    ...(ssh ? [SSH_TOOL] : []),
    ...(query ? [QUERY_TOOL] : []),
  ];
}

const session = text("Stable browser session id; omit for the active shared tab");

const observing = tool(
  "vantor_browser",
  "Inspect user-shared Vantor Browser tabs, rendered page structure, and diagnostics.",
  {
    op: text("list, context, snapshot, or dom"),
    session,
    query: text("Optional text filter for DOM snapshots"),
  },
  ["op"],
);
/**
 * The existing annotations are spread before openWorldHint is added, because a bare annotations
 * object would replace the ones that tool has set. That is why the descriptor is first held in a
 * constant of its own.
 */
const BROWSER_TOOL: ToolDescriptor = {
  ...observing,
  annotations: { ...observing.annotations, openWorldHint: true },
};

/**
 * One flat set of parameters serves all operations, so only op is named in the closing list. Which
 * of the others an operation needs is told by their descriptions alone.
 */
const BROWSER_CONTROL_TOOL = changing(
  tool(
    "vantor_browser_control",
    "Operate a Vantor Browser tab while Control is checked. The checkbox is the grant. Global Policy Block still refuses. There is no page-script tool. Re-snapshot after navigation.",
    {
      op: text(
        "navigate, back, forward, reload, click, focus, fill, select, type, press, scroll, submit, hover, dialog, or files",
      ),
      session,
      url: text("HTTP or HTTPS destination for navigate"),
      element: text("Element reference returned by the latest snapshot"),
      generation: { type: "integer", description: "Snapshot document generation" },
      value: text("Bounded value for fill, select, type, or a dialog prompt"),
      key: text("Key name for press"),
      decision: text("accept or dismiss for dialog"),
      paths: texts("Absolute file paths inside an authorized project root"),
    },
    ["op"],
  ),
);

/**
 * No closing list of names is given, unlike for the query tool: a call has either alias and
 * command or only job_id, which a flat list cannot express. sshRequest enforces it when the call
 * comes in.
 */
const SSH_TOOL = changing(
  tool(
    "vantor_ssh",
    "Run one command on a saved Vantor SSH connection, such as #my-server. Vantor checks the connection, its Command authority, policy and the pinned host key, and asks the user to approve each command before it runs. Give a single-line command. If the answer says still_running, call again with only job_id.",
    {
      alias: text("Saved SSH connection alias, for example #my-server"),
      command: text(
        "One single-line command. It is shown to the user for approval exactly as written.",
      ),
      job_id: text(
        "Only to check a command that was still running or awaiting approval. Omit alias and command.",
      ),
    },
  ),
);

/**
 * Not wrapped in changing, as it is meant for read-only statements. The parameter names must match
 * QUERY_ARGUMENTS in the SSH client, because queryRequest refuses a call with any other key: a
 * parameter added only here would be offered and then rejected.
 */
const QUERY_TOOL = tool(
  "vantor_query",
  "Run one read-only SQL statement on a saved Vantor database connection, such as #sales-db. Use only an alias the user has saved in Security > Access; never ask for or pass a host, user, password or key. Only one SELECT, SHOW, DESCRIBE or EXPLAIN statement is accepted: writes, schema changes, administrative statements and several statements in one call are not available yet and are refused. Vantor checks the connection, its query authority, policy and the pinned SSH host key, may ask the user to approve the query, and returns at most the connection's row and size limits. If the answer says it needs approval, send the same request again to wait for the user. Never state that a query ran, or what it returned, unless this tool returned rows.",
  {
    alias: text("Saved database connection alias, for example #sales-db"),
    sql: text(
      "One read-only SQL statement. It is shown to the user for approval exactly as written when approval is required.",
    ),
    operation_id: text("Optional short tag to tell this query from another one."),
  },
  ["alias", "sql"],
);

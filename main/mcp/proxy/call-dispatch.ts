/*
 * Takes the agent's calls to the broker tools and answers each with a text, whether the tool ran
 * or was refused. A tool call is parsed, matched against the tools known at the turn's beginning,
 * checked against its schema and put to the gate, with a question to the user and a second pass
 * where needed. What comes back is cut to size, freed of signed queries and checked for protected
 * content before the agent sees it. Uploads and schema requests take shorter paths that end in the
 * same check. The known tools and the blocks already told are kept for as long as the dispatcher
 * lives.
 */
import type { AgentNotice } from "../../../common/agent-events";
import type { ApprovalOutcome } from "../../../common/approvals";
import type { McpToolAction } from "../../../common/mcp-connections";
import type { McpCallResult, McpToolDescriptor } from "../../agent/turns/provider-adapter";
import { approvalArguments } from "../../security/approval-text";
import type { McpAttachments } from "../attachments";
import { mcpArgumentProblem } from "../client/argument-schema";
import type { McpConnectionRecord } from "../connection-record";
import { mcpRuntimeName } from "../readiness";
import {
  type McpResultContext,
  reportMcpRefusal,
  reportWithheldResult,
} from "../results/call-reports";
import {
  MCP_NOT_RUN,
  MCP_RESULT_TOO_LARGE,
  MCP_VAULT_LOCKED,
  type McpRefusalCode,
  mcpBlockNotice,
  mcpFailureText,
  mcpRefusalText,
  mcpWithheldText,
} from "../results/refusal-texts";
import type { ResultCheck } from "../results/result-check";
import { boundMcpResultText } from "../results/result-limit";
import { mcpServerIdentity } from "../tools/server-identity";
import { effectiveMcpToolAction, type McpAutoReadState } from "../tools/tool-action";
import { uploadProfileFor } from "../upload/upload-profiles";
import {
  type BrokeredTool,
  boundedSchema,
  brokerTools,
  MCP_TOOL,
  MCP_UPLOAD_TOOL,
  SCHEMA_REQUEST,
  unknownToolMessage,
  uploadRedirect,
} from "./broker-tools";
import {
  type CallArguments,
  type McpUploadRequest,
  parseBrokerCall,
  parseUploadCall,
} from "./call-arguments";
import { createCallGate, type GateInput, type Refusal } from "./call-gate";
import { stripSignedQueries } from "./signed-urls";

export interface ApprovalQuestion {
  /** "#" and the connection's name for agents. */
  connection: string;
  /**
   * What this call counts as, which may be stricter than the tool's own action.
   */
  action: McpToolAction;
  toolName: string;
  arguments: ReturnType<typeof approvalArguments>;
  /**
   * True when only these arguments made a Read count as unknown, so the answer says little about
   * the tool's next call.
   */
  perCall: boolean;
}

/**
 * `isActive` is left out because the dispatcher derives it from the session's signal.
 */
export interface DispatchInput extends Omit<GateInput, "isActive"> {
  providerId: string;
  attachments: Pick<McpAttachments, "tools" | "callTool">;
  /** As it was when the turn began. */
  autoRead: McpAutoReadState;
  /**
   * Undefined lets the text through. A list of reasons, even an empty one, or a failure withholds
   * it.
   */
  checkResult: ResultCheck;
  /**
   * May fail, which counts as a denial.
   */
  approve(question: ApprovalQuestion, signal: AbortSignal): Promise<ApprovalOutcome>;
  uploadFile(request: McpUploadRequest, signal: AbortSignal): Promise<McpCallResult>;
  /**
   * Told of every call by its broker name, before anything is checked, so refused calls count too.
   */
  onDispatch(toolName: string): void;
  onNotice(notice: AgentNotice): void;
}

const failed = (text: string): McpCallResult => ({ ok: false, text });

export type CallDispatch = ReturnType<typeof createCallDispatch>;

/** Runs what the agent calls: through the gate on the way out, and through the check back. */
export function createCallDispatch(input: DispatchInput, session: AbortSignal) {
  const { attachments, connections, providerId, vaultUnlocked } = input;
  // The gate gets a function, not a value, so a session that ends during an approval is noticed at
  // the second check.
  const checkCall = createCallGate({ ...input, isActive: () => !session.aborted });
  // Built once and not renewed: a tool that is enabled later stays unknown to this dispatcher,
  // while one that is disabled later is still found here and then refused by the gate.
  const knownTools = new Map(
    [...connections.values()].flatMap((record) => knownToolsOf(record, input.autoRead)),
  );
  const toldBlocks = new Set<string>();

  /** Every tool that the turn may know of, by the connections as they were at its beginning. */
  function catalog(): BrokeredTool[] {
    // The known alias and action are spread last and so replace what the attachment says. Tools
    // without an entry drop out. Two attached tools with the same key both stay, which lets the
    // lookup notice the ambiguity.
    return attachments.tools().flatMap((tool) => {
      const known = knownTools.get(toolKey(tool.serverId, tool.name));
      return known ? [{ ...tool, ...known }] : [];
    });
  }

  function refuse(
    refusalCode: McpRefusalCode,
    actionClass: string,
    lifecyclePhase: string,
    text = MCP_NOT_RUN,
  ): McpCallResult {
    reportMcpRefusal({ refusalCode, provider: providerId, actionClass, lifecyclePhase });
    return failed(text);
  }

  /** What a result holds is looked at last of all, after everything that was taken out of it. */
  async function release(
    result: McpCallResult,
    context: McpResultContext,
    actionClass: McpToolAction,
  ): Promise<McpCallResult> {
    const { text } = result;
    try {
      const reasons = await input.checkResult(text, context);
      // The result goes on unchanged, including its `ok`, so a failed call stays a failure.
      if (!reasons) return result;
      reportWithheldResult({ provider: providerId, actionClass, text });
      return failed(mcpWithheldText(actionClass, reasons));
    } catch (error) {
      // An unreadable verdict is treated like a bad one: the text is held back, and the error goes
      // into the report but not into the answer.
      reportWithheldResult({ provider: providerId, actionClass, text, error });
      return failed(mcpWithheldText(actionClass));
    }
  }

  async function upload(args: unknown, signal: AbortSignal): Promise<McpCallResult> {
    const request = parseUploadCall(args);
    if (!request) return failed("MCP file upload request was rejected by validation.");
    // A failure of the upload itself is not caught here and reaches the caller. An answer that is
    // too long becomes a failed result first, so the check sees what would really be sent.
    const result = bounded(await input.uploadFile(request, signal));
    return release(result, { connection: request.alias, tool: MCP_UPLOAD_TOOL }, "mcp.write");
  }

  async function schema(
    alias: string,
    args: CallArguments,
    candidates: readonly BrokeredTool[],
  ): Promise<McpCallResult> {
    // The arguments must be exactly one string, `tool_name`. Anything else, such as an empty
    // object or a second key, makes the request's own name the target, which normally ends in the
    // message for an unknown tool.
    const isOnly = Object.keys(args).length === 1;
    const target = isOnly && typeof args.tool_name === "string" ? args.tool_name : SCHEMA_REQUEST;
    const tools = candidates.filter(({ name }) => name === target);
    const [tool] = tools;
    const record = tool && (await input.live.connection(tool.serverId).catch(() => undefined));
    const isAuthorized = record && (await input.live.isAuthorized(record).catch(() => false));
    // An unknown name, a name found twice and a connection that is no longer authorized get the
    // same answer. Failed lookups were turned into undefined or false above, so they end here as
    // well.
    if (!tool || tools.length > 1 || !isAuthorized) {
      return failed(unknownToolMessage(target, candidates));
    }
    // The live record decides, because the tool may have been disabled since the turn began.
    // External access must not be blocked either, but nobody is asked, since no tool runs.
    const entry = record.toolCatalog.find(({ name }) => name === tool.name);
    const external = await input.live.decision("mcp.external").catch(() => "block");
    if (!entry?.enabled || external === "block") return failed(MCP_NOT_RUN);
    const result = { ok: true, text: boundedSchema(tool) };
    return release(result, { connection: alias, tool: SCHEMA_REQUEST }, "mcp.read");
  }

  /** The action under which the call may run. */
  async function authorize(
    tool: BrokeredTool,
    args: CallArguments,
    signal: AbortSignal,
  ): Promise<{ action: McpToolAction } | (Refusal & { phase: string })> {
    const first = await checkCall(tool, args, signal);
    if ("code" in first) return { ...first, phase: "proxy_authorization" };
    if (!first.needsApproval) return first;
    const question = {
      connection: shownConnection(tool.alias, connections.get(tool.serverId)),
      action: first.action,
      toolName: tool.name,
      perCall: first.elevated,
      arguments: approvalArguments(args),
    };
    const phase = "proxy_approval";
    // Both a failed question and a plain no end as denied. A timeout keeps its own code, because
    // the agent is told that the question is still open.
    const outcome = await input.approve(question, signal).catch(() => "block" as const);
    if (outcome === "timed_out") return { code: "approval_open", phase };
    if (outcome !== "allow") return { code: "approval_denied", phase };
    // The user may have taken long, and much may have changed.
    const second = await checkCall(tool, args, signal, first.saved);
    return "code" in second ? { ...second, phase } : second;
  }

  function refuseChecked(
    { code, reason, phase, ...refusal }: Refusal & { phase: string },
    tool: BrokeredTool,
  ): McpCallResult {
    // The gate names an action only when it got far enough to work one out. Otherwise the action
    // from the turn's beginning stands in.
    const action = refusal.action ?? tool.action;
    // The reason is part of the key, so a tool blocked first by the mode and later by its
    // connection is announced twice, but repeated attempts under one reason only once.
    const key = `${toolKey(tool.serverId, tool.name)}/${reason}`;
    if (code === "policy_block" && reason && !toldBlocks.has(key)) {
      toldBlocks.add(key);
      const label = connections.get(tool.serverId)?.name ?? tool.alias;
      input.onNotice(mcpBlockNotice(reason, action, tool.name, label));
    }
    const text = code === "vault_locked" ? MCP_VAULT_LOCKED : mcpRefusalText(code, action, reason);
    return refuse(code, tool.action, phase, text);
  }

  async function callOne(args: unknown, signal: AbortSignal): Promise<McpCallResult> {
    // A string is the description of what is wrong with the request, and the agent gets it as the
    // answer.
    const request = parseBrokerCall(args);
    if (typeof request === "string") return failed(request);
    const { alias, toolName } = request;
    const candidates = catalog().filter((tool) => tool.alias === alias);
    const unauthorized = (action: string) =>
      refuse("connection_not_authorized", action, "proxy_dispatch");
    if (candidates.length === 0) return unauthorized("mcp.unknown");
    if (toolName === SCHEMA_REQUEST) return schema(alias, request.args, candidates);

    const [tool, ...others] = candidates.filter(({ name }) => name === toolName);
    if (!tool) return failed(unknownToolMessage(toolName, candidates));
    // Two tools of one name under one alias can't be told apart, so neither runs. This also covers
    // two connections whose aliases are the same.
    if (others.length > 0) return unauthorized("mcp.unknown");
    if (tool.preparesUpload) {
      // Reported as a refusal like the others, but the text is replaced by one that leads the
      // agent to the upload tool.
      return { ...unauthorized(tool.action), text: uploadRedirect(tool) };
    }
    // Checked before the gate, so the user is not asked about a call whose arguments don't fit the
    // schema.
    const problem = mcpArgumentProblem(request.args, tool.inputSchema);
    if (problem) return failed(problem);
    const admission = await authorize(tool, request.args, signal);
    if ("code" in admission) return refuseChecked(admission, tool);

    const { ok, text } = bounded(
      await attachments.callTool(tool.serverId, toolName, request.args, signal),
    );
    const profile = profileOf(connections.get(tool.serverId));
    // Only tools that the service's profile lists have hosts whose signatures are removed. For all
    // others the list is empty.
    const hosts = profile?.signedUrlResponseTools.includes(toolName) ? profile.signedUrlHosts : [];
    const { action } = admission;
    const shown = stripSignedQueries(text, hosts);
    // The action matters for failures: a cancelled Write gets a warning that it may have taken
    // effect, a cancelled Read does not.
    const result = { ok, text: ok ? shown : mcpFailureText(action, shown) };
    return release(result, { connection: alias, tool: toolName }, action);
  }

  return {
    tools: (): McpToolDescriptor[] => (vaultUnlocked() ? brokerTools(catalog()) : []),

    /** A refusal is an answer, too. Fails only when an upload fails in an unforeseen way. */
    async call(name: string, args: unknown, caller?: AbortSignal): Promise<McpCallResult> {
      input.onDispatch(name);
      // Stands before the split by name, so uploads and schema requests are covered too. The gate
      // asks again later, as the vault may be locked while an approval is open.
      if (!vaultUnlocked()) {
        return refuse("vault_locked", "mcp.unknown", "proxy_dispatch", MCP_VAULT_LOCKED);
      }
      // Whichever ends first, the session or the caller's own wait, ends the call.
      const signal = caller ? AbortSignal.any([session, caller]) : session;
      if (name === MCP_UPLOAD_TOOL) return upload(args, signal);
      if (name === MCP_TOOL) return callOne(args, signal);
      return failed("MCP broker tool name is not recognized.");
    },
  };
}

type KnownTool = Pick<BrokeredTool, "alias" | "action" | "preparesUpload">;

function knownToolsOf(
  record: McpConnectionRecord,
  autoRead: McpAutoReadState,
): [key: string, tool: KnownTool][] {
  const server = mcpServerIdentity(record);
  const alias = aliasOf(record);
  const prepareTools = profileOf(record)?.prepareTools ?? [];
  return record.toolCatalog
    .filter(({ enabled }) => enabled)
    .map((entry) => {
      const action = effectiveMcpToolAction(entry, server, autoRead);
      const preparesUpload = prepareTools.includes(entry.name);
      return [toolKey(record.id, entry.name), { alias, action, preparesUpload }];
    });
}

/**
 * For connection 1 and `get_issue` this gives `1/get_issue`, so tools of the same name on two
 * connections stay apart.
 */
const toolKey = (connectionId: string, toolName: string) => `${connectionId}/${toolName}`;

/** As a card names it. The alias of a server that was added by hand says nothing to the user. */
function shownConnection(alias: string, record: McpConnectionRecord | undefined): string {
  // With the name Work and the alias `_work`, a server added by hand is shown as `Work #_work`,
  // one of a known service as `#_work`. A missing record also gives the short form.
  return record?.serviceId === null ? `${record.name} #${alias}` : `#${alias}`;
}

/** As far as a request can name it. */
function aliasOf(record: McpConnectionRecord): string {
  return mcpRuntimeName(record).slice(0, 64);
}

function profileOf(record: McpConnectionRecord | undefined) {
  return uploadProfileFor(record?.serviceId ?? null);
}

function bounded({ ok, text }: McpCallResult): McpCallResult {
  const short = boundMcpResultText(text);
  // Too long a text is not passed on in part: the whole result becomes a failure, even if the tool
  // succeeded.
  return short === undefined ? failed(MCP_RESULT_TOO_LARGE) : { ok, text: short };
}

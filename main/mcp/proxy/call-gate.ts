import type { AgentMode } from "../../../common/agent-status";
import type {
  McpApprovalMode,
  McpConnectionPolicy,
  McpToolAction,
} from "../../../common/mcp-connections";
import type { PolicyDecision } from "../../../common/settings";
import type { McpConnectionRecord, McpToolCatalogEntry } from "../connection-record";
import type { McpBlockReason, McpRefusalCode } from "../results/refusal-texts";
import { asksForSensitive } from "../tools/schema-arguments";
import { mcpServerIdentity } from "../tools/server-identity";
import {
  automaticReadNeedsOnlyOptIn,
  effectiveMcpToolAction,
  type McpAutoReadState,
  stricterMcpAction,
} from "../tools/tool-action";
import type { BrokeredTool } from "./broker-tools";
import type { CallArguments } from "./call-arguments";

/** What is asked anew for every call, so that each change counts at once. All of it may fail. */
export interface LiveChecks {
  connection(id: string): Promise<McpConnectionRecord | undefined>;
  /** The turn may still use the connection. */
  isAuthorized(record: McpConnectionRecord): Promise<boolean>;
  autoRead(): Promise<McpAutoReadState>;
  /** False while the organisation keeps automatic Read switched off. */
  mayOptInToAutoRead(): Promise<boolean>;
  decision(actionId: string): Promise<PolicyDecision>;
  blockSource(actionId: string): Promise<"unverified" | "organization" | "personal">;
}

export interface GateInput {
  mode: AgentMode;
  /** The turn's connections as it has begun. */
  connections: ReadonlyMap<string, McpConnectionRecord>;
  live: LiveChecks;
  isActive(): boolean;
  vaultUnlocked(): boolean;
}

export interface Refusal {
  code: McpRefusalCode;
  reason?: McpBlockReason;
  /** What the call counts as, where that was reached. */
  action?: McpToolAction;
}

interface Admission {
  action: McpToolAction;
  needsApproval: boolean;
  /** What the store said: an approval holds for nothing else. */
  saved: McpToolAction;
  /** Only these arguments make it worse than the tool is. */
  elevated: boolean;
}

/** Decides whether a call may run, and whether the user must be asked. */
export function createCallGate({ mode, connections, live, isActive, vaultUnlocked }: GateInput) {
  /** What can't be read counts as blocked. */
  const decide = (actionId: string): Promise<PolicyDecision> =>
    live.decision(actionId).catch(() => "block");

  async function findTool(tool: BrokeredTool) {
    const record = await live.connection(tool.serverId);
    const entry = record?.toolCatalog.find(({ name }) => name === tool.name);
    return record && entry && { record, entry, autoRead: await live.autoRead() };
  }

  /** `approved` is what the store said when the user was asked. */
  return async function check(
    tool: BrokeredTool,
    args: CallArguments,
    signal: AbortSignal,
    approved?: McpToolAction,
  ): Promise<Admission | Refusal> {
    if (!isActive() || signal.aborted) return { code: "session_inactive" };
    if (!vaultUnlocked()) return { code: "vault_locked" };
    const current = await findTool(tool).catch(() => undefined);
    if (!current) return { code: "connection_not_authorized" };
    const { record, entry, autoRead } = current;
    if (!entry.enabled) return { code: "policy_block", reason: "disabled" };
    const saved = effectiveMcpToolAction(entry, mcpServerIdentity(record), autoRead);
    if (approved !== undefined && saved !== approved) {
      return { code: "policy_block", reason: "changed" };
    }

    const stricter = stricterMcpAction(tool.action, saved);
    const elevated = stricter === "mcp.read" && asksForSensitive(tool.inputSchema, args);
    const action = elevated ? "mcp.unknown" : stricter;
    const policies = [connections.get(tool.serverId)?.policyOverrides, record.policyOverrides];
    const needsOnlyOptIn = () =>
      action === "mcp.unknown" && lacksOnlyOptIn(record, entry, autoRead, policies);

    if (mode !== "execute" && action !== "mcp.read") {
      const reason = (await needsOnlyOptIn()) ? "auto_read_off" : "mode";
      return { code: "policy_block", action, reason };
    }
    if (!(await live.isAuthorized(record).catch(() => false))) {
      return { code: "connection_not_authorized" };
    }

    const [external, own] = await Promise.all([decide("mcp.external"), decide(action)]);
    const decisions = [external, own, ...policies.map((policy) => policyFor(policy, action))];
    if (decisions.includes("block")) {
      const reason = (await needsOnlyOptIn())
        ? "auto_read_off"
        : await holder(external, own, action);
      return { code: "policy_block", action, reason };
    }
    return { action, needsApproval: decisions.includes("ask"), saved, elevated };
  };

  /** Who holds the block. */
  async function holder(
    external: PolicyDecision,
    own: PolicyDecision,
    action: McpToolAction,
  ): Promise<McpBlockReason> {
    if (external !== "block" && own !== "block") return "connection";
    const blocked = own === "block" ? action : "mcp.external";
    return live.blockSource(blocked).catch(() => "personal");
  }

  /** The user could let the call run by switching automatic Read on, and by nothing else. */
  async function lacksOnlyOptIn(
    record: McpConnectionRecord,
    entry: McpToolCatalogEntry,
    autoRead: McpAutoReadState,
    policies: readonly (McpConnectionPolicy | undefined)[],
  ): Promise<boolean> {
    if (!automaticReadNeedsOnlyOptIn(entry, mcpServerIdentity(record), autoRead)) return false;
    const decisions = await Promise.all([decide("mcp.external"), decide("mcp.read")]);
    const isBlocked =
      decisions.includes("block") ||
      policies.some((policy) => policyFor(policy, "mcp.read") === "block");
    return !isBlocked && live.mayOptInToAutoRead().catch(() => false);
  }
}

function policyFor(
  policy: McpConnectionPolicy | undefined,
  action: McpToolAction,
): McpApprovalMode {
  if (!policy) return "inherit";
  switch (action) {
    case "mcp.read":
      return policy.read;
    case "mcp.write":
      return policy.write;
    case "mcp.delete":
      return policy.delete;
    case "mcp.unknown":
      return policy.unknown;
  }
}

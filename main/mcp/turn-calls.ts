/*
 * Builds, for one agent turn, the callbacks by which MCP tool calls and file uploads are judged.
 * The outer function closes over stores and settings once; the function it returns runs per turn
 * with the turn and its attached servers. Stores are handed on as functions, not as values, so a
 * connection, project or policy that changes in mid-turn counts at the next check. Ordinary calls
 * and upload grants share the same live checks, and both kinds of approval reach one broker under
 * the same job id.
 */
import type { AgentNotice } from "../../common/agent-events";
import { resolvedMcpPolicyRows } from "../../common/mcp-policy-rows";
import { classifyMaterial } from "../../common/secrets/protected-material";
import type { McpTurn } from "../agent/turns/agent-host-inputs";
import type { ApprovalBroker, ApprovalRequest } from "../security/approval-broker";
import { approvalArguments, approvalPreview } from "../security/approval-text";
import type { SecuritySettings } from "../security/security-settings";
import type { McpAttachments } from "./attachments";
import { isSameServer, type McpConnectionRecord } from "./connection-record";
import type { DispatchInput } from "./proxy/call-dispatch";
import type { LiveChecks } from "./proxy/call-gate";
import { isEligible } from "./readiness";
import { createResultCheck } from "./results/result-check";
import type { McpAutoReadState } from "./tools/tool-action";
import { uploadFile } from "./upload/file-upload";
import { grantUpload } from "./upload/upload-grant";
import type { UploadTransport } from "./upload/upload-transport";

interface TurnCallsInput {
  loadConnections(): Promise<readonly McpConnectionRecord[]>;
  loadProjects(): Promise<readonly { id: string; path: string; visible: boolean }[]>;
  knowledgePaths(): Promise<readonly string[]>;
  credentialAvailable(tokenName: string | null): boolean;
  autoRead(): Promise<McpAutoReadState>;
  security: Pick<SecuritySettings, "policy" | "decision">;
  isTeamPolicyInvalid(): Promise<boolean>;
  approvals: Pick<ApprovalBroker, "request">;
  onNotice(conversationId: string, notice: AgentNotice): void;
  sendUpload: UploadTransport;
}

type Turn = McpTurn & { projectId: string; vaultUnlocked(): boolean };

const APPROVAL_MS = 10 * 60 * 1000;

/** How the calls of one turn are judged: by the stores and settings as they are at each call. */
export function createTurnCalls(input: TurnCallsInput) {
  const { loadConnections, loadProjects, security, approvals } = input;

  return function callInput(
    turn: Turn,
    attachments: McpAttachments,
  ): Omit<DispatchInput, "attachments" | "connections" | "autoRead"> {
    const { conversationId, projectId, providerId, mode, vaultUnlocked, onDispatch } = turn;
    const live = createLiveChecks(input, turn, attachments);
    /** What every card of the turn says. */
    const card = { jobId: `${conversationId}#${turn.turnId}`, conversationId };

    async function inspect(path: string, bytes: Buffer): Promise<boolean> {
      // Read at each inspection, so that a pattern added during the turn already applies to the
      // next file.
      const { enabled, patterns, organizationPatterns } = (await security.policy()).safeguard;
      const all = [...patterns, ...organizationPatterns];
      // With the safeguard off the file passes without being classified. Bytes that are not valid
      // UTF-8 decode to replacement characters and do not throw, so binary files can be inspected
      // too.
      return !enabled || !classifyMaterial(path, bytes.toString("utf8"), all).protected;
    }

    const uploads = {
      authorize: (request: Parameters<typeof grantUpload>[1]) =>
        grantUpload(
          {
            mode,
            vaultUnlocked,
            loadConnections,
            decision: live.decision,
            isAuthorized: live.isAuthorized,
            knowledgePaths: input.knowledgePaths,
            // A project that was removed or hidden since the turn began gives undefined here
            // instead of a stale path.
            projectPath: async () =>
              (await loadProjects()).find(({ id, visible }) => id === projectId && visible)?.path,
          },
          request,
        ),
      async approve(
        { alias, prepareTool, filePath }: Parameters<typeof grantUpload>[1],
        shown: Record<string, unknown>,
        signal: AbortSignal,
      ) {
        // The card names the connection by the alias that the request used: "linear" is shown as
        // "#linear".
        const request: ApprovalRequest = {
          ...card,
          capability: "mcp.file_upload",
          actionClass: "mcp.file_upload",
          connection: `#${alias}`,
          toolName: prepareTool,
          perCall: true,
          preview: approvalPreview(`Upload ${filePath} with ${prepareTool}`),
          arguments: approvalArguments(shown),
        };
        // A late answer would let a file go that the user no longer has in mind.
        return approvals.request(request, APPROVAL_MS, signal, false);
      },
      inspect,
      // Goes to the attached server by connection id and raises no card of its own: `uploadFile`
      // calls it after the approval and the second authorization.
      prepare: (
        { id }: McpConnectionRecord,
        tool: string,
        args: Record<string, unknown>,
        signal: AbortSignal,
      ) => attachments.callTool(id, tool, args, signal),
      vaultUnlocked,
      send: input.sendUpload,
    };

    return {
      providerId,
      mode,
      vaultUnlocked,
      onDispatch,
      live,
      checkResult: createResultCheck(security.policy),
      async approve({ action, toolName, connection, perCall, ...question }, signal) {
        // `perCall` is left out unless it is truthy, so the request carries the key as set or not
        // at all.
        const request: ApprovalRequest = {
          ...card,
          capability: action,
          actionClass: action,
          connection,
          toolName,
          preview: approvalPreview(`${action}: ${toolName}`),
          arguments: question.arguments,
          ...(perCall && { perCall }),
        };
        // Leaves out the fourth argument that uploads set to false, so the broker's own default
        // for late answers applies.
        return approvals.request(request, APPROVAL_MS, signal);
      },
      uploadFile: (request, signal) => uploadFile(uploads, request, signal),
      onNotice: (notice) => input.onNotice(conversationId, notice),
    };
  };
}

/**
 * The project id and the opened connections are fixed for the turn; the rest is read from the
 * stores again whenever a check runs.
 */
function createLiveChecks(
  input: TurnCallsInput,
  { projectId }: Turn,
  { connections }: McpAttachments,
): LiveChecks {
  const { loadConnections, loadProjects, credentialAvailable, security } = input;
  return {
    autoRead: input.autoRead,
    decision: security.decision,
    // Undefined once the connection has been deleted, even if its server is still attached to the
    // turn.
    connection: async (id) => (await loadConnections()).find((each) => each.id === id),
    async isAuthorized(record) {
      const opened = connections.find(({ id }) => id === record.id);
      // The open session belongs to the server as it was when the turn attached it. A record that
      // now describes another server under the same id must not be served through that session.
      if (!opened || !isSameServer(opened, record)) return false;
      // Hidden projects count as known here, while the upload path above asks for a visible one.
      const knownProjectIds = (await loadProjects()).map(({ id }) => id);
      return isEligible(record, {
        activeProjectId: projectId,
        knownProjectIds,
        credentialAvailable,
      });
    },
    async mayOptInToAutoRead() {
      const { domains } = await security.policy();
      const rules = domains.flatMap(({ rules }) => rules);
      // Takes the first matching rule over all domains. Choices of "ask" and "allow" give true;
      // without such a rule the answer is false.
      const optIn = rules.find(({ actionId }) => actionId === "mcp.read_auto");
      return optIn?.choices.includes("allow") ?? false;
    },
    async blockSource(actionId) {
      // Asked before the rows are resolved, because a block cannot be put down to either side
      // while the team policy is invalid.
      if (await input.isTeamPolicyInvalid()) return "unverified";
      const rows = resolvedMcpPolicyRows(await security.policy());
      const row = rows.find((each) => each.actionId === actionId);
      // An action without a row counts as personal.
      return row?.source === "Team Policy" ? "organization" : "personal";
    },
  };
}

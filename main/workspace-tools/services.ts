/*
 * Builds the executors for the move and external-write tools and hands the same two to the memory
 * tool host and to the API workspaces. Each executor gets one input object that carries the
 * protected patterns, the security decision, the question to the user and the audit log. Whatever
 * comes from later() is fetched inside a callback, so building these tools does not itself call
 * it. The parts the agent host needs are written into the agentHostParts object that was passed
 * in.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import { type Lazy, lazy } from "../../common/lazy";
import {
  WORKSPACE_EXTERNAL_WRITE_TOOL_NAME,
  WORKSPACE_MOVE_TOOL_NAME,
} from "../../common/workspace-tools";
import { approvalArguments, approvalPreview } from "../security/approval-text";
import type { ReadyServices, Services } from "../services";
import { createApiWorkspaces } from "./api-workspace";
import type { ToolAudit, ToolQuestion } from "./changing-tool";
import { executeWorkspaceExternalWrite } from "./external-write";
import { createMemoryToolHost, type MemoryToolHost, type ToolExecutors } from "./memory-tool-host";
import { executeWorkspaceMove } from "./move-file";
import { workspaceAcpServers } from "./server-launch";

/** A little less than the agent's tool server waits. */
const APPROVAL_MS = 100_000;

export interface WorkspaceToolServices {
  /** Starts after the window opens. Without it agents have no memory, git and move tools. */
  requireMemoryToolHost: Lazy<MemoryToolHost>;
}

export function createWorkspaceToolServices(
  { agentHostParts, userDataRoot }: ReadyServices,
  later: () => Services,
): WorkspaceToolServices {
  /** Asks about one call. No answer counts for the next one, and none that comes too late. */
  function askUser(action: string, toolName: string, maxPreview?: number) {
    // The action and tool name are fixed once, while turn, preview and details come with each
    // question. The result is the raw answer of the approval request, not a boolean.
    return ({ turn, preview, details }: ToolQuestion, signal?: AbortSignal) =>
      later().approvals.request(
        {
          jobId: turn.jobId,
          conversationId: turn.conversationId,
          toolName,
          capability: action,
          actionClass: action,
          connection: "workspace",
          perCall: true,
          preview: approvalPreview(preview, maxPreview),
          arguments: approvalArguments(details),
        },
        APPROVAL_MS,
        signal,
        false,
      );
  }
  const askToMove = askUser("filesystem.rename", WORKSPACE_MOVE_TOOL_NAME);
  // The 400 is passed on to approvalPreview as its limit. The move question gives none and takes
  // that function's own default.
  const askToWrite = askUser("filesystem.external_write", WORKSPACE_EXTERNAL_WRITE_TOOL_NAME, 400);

  // Patterns and decisions are handed over as functions, so each use asks the security service
  // anew instead of keeping what held at startup.
  const safeguardPatterns = () => later().requireSecurity().protectedPatterns();
  const decide = (action: string) => () => later().requireSecurity().decision(action);
  const record = (tool: string) => (event: ToolAudit) =>
    console.info(`[${tool}] ${JSON.stringify(event)}`);

  const moveInput = {
    safeguardPatterns,
    decision: decide("filesystem.rename"),
    // The move expects a boolean. Anything but "allow" counts as a no, whereas the external write
    // gets the answer itself.
    approve: async (...question: Parameters<typeof askToMove>) =>
      (await askToMove(...question)) === "allow",
    audit: record("workspace-move"),
    onMoved: (from: string, to: string) => later().requireGrantFsWatch().noteMove(from, to),
  };
  const externalWriteInput = {
    safeguardPatterns,
    home: homedir(),
    protectedRoots: [userDataRoot],
    decision: decide("filesystem.external_write"),
    approve: askToWrite,
    audit: record("workspace-external-write"),
  };

  const move: ToolExecutors["move"] = (args, turn, signal) =>
    executeWorkspaceMove(args, turn, moveInput, signal);
  const externalWrite: ToolExecutors["externalWrite"] = (args, turn, signal) =>
    executeWorkspaceExternalWrite(args, turn, externalWriteInput, signal);

  const requireMemoryToolHost = lazy(() =>
    createMemoryToolHost({
      userDataRoot,
      turnGrants: later().turnGrants,
      git: later().agentGitTool,
      memory: later().agentMemoryTool,
      move,
      externalWrite,
    }),
  );

  agentHostParts.workspaceServer = {
    scriptPath: join(import.meta.dirname, "workspace-mcp.program.mjs"),
    servers: workspaceAcpServers,
  };
  const api = { userDataRoot, later, safeguardPatterns, move, externalWrite };
  agentHostParts.claudeApiWorkspace = createApiWorkspaces(api);
  // Goes through existing(), so asking for the address gives null as long as there is no host to
  // ask.
  agentHostParts.memoryTool = () => requireMemoryToolHost.existing()?.address() ?? null;

  return { requireMemoryToolHost };
}

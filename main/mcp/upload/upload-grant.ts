/*
 * Decides whether a turn may send a file through one named connection, and returns the
 * connection's record, its upload profile and the folders a file may come from. The checks run in
 * order, from mode and vault through project, connection, profile and tool to the policy, and the
 * first that fails ends them. A missing profile and an unlisted tool have codes of their own; the
 * other failed checks share one refusal.
 */
import type { AgentMode } from "../../../common/agent-status";
import type { PolicyDecision } from "../../../common/settings";
import type { McpConnectionRecord } from "../connection-record";
import type { McpUploadRequest } from "../proxy/call-arguments";
import { mcpRuntimeName } from "../readiness";
import type { UploadGrant } from "./file-upload";
import { uploadProfileFor } from "./upload-profiles";
import { refusedDestination, UploadRefusal } from "./upload-refusal";

interface UploadGrantInput {
  mode: AgentMode;
  vaultUnlocked(): boolean;
  /** Nothing while the turn's project is hidden or gone. */
  projectPath(): Promise<string | undefined>;
  knowledgePaths(): Promise<readonly string[]>;
  loadConnections(): Promise<readonly McpConnectionRecord[]>;
  isAuthorized(record: McpConnectionRecord): Promise<boolean>;
  decision(actionId: string): Promise<PolicyDecision>;
}

/** Whether the turn may upload through this connection now. Fails with an `UploadRefusal`. */
export async function grantUpload(
  input: UploadGrantInput,
  { alias, prepareTool }: McpUploadRequest,
): Promise<UploadGrant> {
  const blocked = new UploadRefusal("POLICY_BLOCKED", "MCP file upload was not authorized.");
  if (input.mode !== "execute" || !input.vaultUnlocked()) throw blocked;
  const projectPath = await input.projectPath();
  if (projectPath === undefined) throw blocked;
  const named = (await input.loadConnections()).filter((each) => mcpRuntimeName(each) === alias);
  // The alias must fit exactly one connection. Two that share a runtime name are refused, because
  // nothing here could tell which one was meant.
  const [record, ...others] = named;
  if (!record || others.length > 0 || !(await input.isAuthorized(record))) throw blocked;

  const profile = uploadProfileFor(record.serviceId);
  if (!profile) throw refusedDestination("UPLOAD_NOT_CONFIGURED");
  if (!profile.prepareTools.includes(prepareTool)) {
    throw refusedDestination("UPLOAD_TOOL_NOT_ALLOWED");
  }
  // What the store says of the tool: that it reads can't be true of one that begins an upload.
  const tool = record.toolCatalog.find(({ name }) => name === prepareTool);
  const action = tool?.action;
  if (!tool?.enabled || (action !== "mcp.write" && action !== "mcp.unknown")) throw blocked;

  const isUnknown = action === "mcp.unknown";
  const actions = ["mcp.external", "mcp.write", "mcp.file_upload"];
  // A tool marked "mcp.write" gathers three decisions and one override, a tool marked
  // "mcp.unknown" four and two.
  const decisions: string[] = await Promise.all(
    [...actions, ...(isUnknown ? [action] : [])].map(input.decision),
  );
  const { write, unknown } = record.policyOverrides;
  decisions.push(write, ...(isUnknown ? [unknown] : []));
  // A single block outweighs the rest; no other value stops the grant here.
  if (decisions.includes("block")) throw blocked;
  // The project comes first because a relative file path is resolved against the first root.
  return { record, profile, roots: [projectPath, ...(await input.knowledgePaths())] };
}

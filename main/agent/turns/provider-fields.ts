/*
 * Works out the part of a turn that depends on the provider: permission, tool servers, pictures
 * and working folder. `providerFields` fetches the policy, and what is left of it after narrowing
 * to the turn's access decides which tools go along. Claude account and Cursor share `acpFields`,
 * OpenAI API and ChatGPT share `codexFields`, and the Claude API gets a workspace object in place
 * of a permission. Nothing is kept between calls.
 */
import { join } from "node:path";
import type { ProviderId } from "../../../common/settings";
import type { AgentHostInputs, McpTurnSession } from "./agent-host-inputs";
import type { Turn } from "./conversation-lanes";
import type { ProviderTurn, UserMcpBridge } from "./provider-adapter";
import {
  type AcpPolicy,
  addReadOnlyRoots,
  type ChatGptPermission,
  type CursorPermission,
  chatGptPermission,
  defaultCursorPermission,
  deniedClaudePermission,
  restrictPermission,
} from "./provider-permissions";
import type { PreparedTurn } from "./turn-preparation";
import {
  approvalTitles,
  claudeMcpTitle,
  cursorMcpTitle,
  workspaceServers,
} from "./turn-tool-servers";

/** What differs from one provider to the next in the turn that it gets. */
type ProviderFields = Pick<ProviderTurn, "cwd"> &
  Partial<
    Pick<
      ProviderTurn,
      "mcpServers" | "permission" | "workspace" | "mcp" | "subagentsAllowed" | "pictures"
    >
  >;

/** The policy is read here, so that a change of it counts from the next turn on. */
export async function providerFields(
  input: AgentHostInputs,
  providerId: ProviderId,
  turn: Turn,
  prepared: PreparedTurn,
): Promise<ProviderFields> {
  const { project, access, readOnlyRoots, cwd, mcp } = prepared;
  const projectPath = project?.path ?? null;
  // With the project at /p and the prepared folder /q, true gives /p and false gives /q. Without a
  // project it is /q either way.
  const inProject = (readAllowed: boolean) => (readAllowed && projectPath) || cwd;
  const bridge = userMcpBridge(mcp);

  // There is no default, so under strict null checks a new `ProviderId` fails to compile until it
  // has a case here.
  switch (providerId) {
    case "claude": {
      const policy = (await input.claudePermission?.(projectPath)) ?? deniedClaudePermission();
      const fields = acpFields(input, turn, prepared, policy, claudeMcpTitle);
      // Read from the narrowed permission, not from `policy`: a policy that allows reading still
      // yields false when the turn's access doesn't.
      const { readAllowed } = fields.permission;
      const pictures = readAllowed ? prepared.pictures : [];
      return { ...fields, pictures, cwd: inProject(readAllowed) };
    }
    case "cursor": {
      const roots = projectPath === null ? [] : [projectPath];
      // Unlike Claude's, the fallback lets the agent read and edit within the project; `acpFields`
      // still narrows it to the turn's access. The folder is the prepared one even where reading
      // is allowed.
      const policy =
        (await input.cursorPermission?.(projectPath)) ?? defaultCursorPermission(roots);
      return { ...acpFields(input, turn, prepared, policy, cursorMcpTitle), cwd };
    }
    case "claude-api": {
      const { accesses, mode } = turn;
      // Without access nothing is built, `workspace` becomes null, and the pictures and the
      // project folder go with it.
      const build = access ? input.claudeApiWorkspace : undefined;
      const workspace =
        (await build?.(project?.id ?? null, projectPath, mode, accesses, readOnlyRoots)) ?? null;
      const pictures = workspace ? prepared.pictures : [];
      const cwd = inProject(workspace !== null);
      return { cwd, workspace, pictures, ...(bridge && { mcp: bridge }) };
    }
    case "openai-api": {
      // Undefined without a project or without wiring. `codexFields` tells the two apart.
      const policy = project ? await input.openaiApiPermission?.(project.path) : undefined;
      const fields = codexFields(input, turn, prepared, policy, { moves: false });
      return { ...fields, cwd: inProject(fields.permission.readAllowed) };
    }
    case "openai-chatgpt": {
      const policy = project ? await input.chatgptPermission?.(project.path) : undefined;
      const fields = codexFields(input, turn, prepared, policy, { moves: true });
      return {
        ...fields,
        cwd: inProject(fields.permission.readAllowed),
        ...(bridge && { mcp: bridge }),
        subagentsAllowed: prepared.subagentDecision === "allowed",
      };
    }
  }
}

function acpFields(
  input: AgentHostInputs,
  turn: Turn,
  prepared: PreparedTurn,
  policy: AcpPolicy,
  title: typeof claudeMcpTitle,
): { permission: CursorPermission; mcpServers: NonNullable<ProviderTurn["mcpServers"]> } {
  const { access, mcp, releases } = prepared;
  // Narrowing comes first, because `addReadOnlyRoots` adds nothing once reading is denied. With
  // policy roots /app, full access and the read-only root /web, /app and /web can be read, /app
  // can be written, and /web and the attachments folder are denied for writing.
  const allowed = addReadOnlyRoots(restrictPermission(policy, access), readOnly(input, prepared));
  const { readAllowed, editAllowed } = allowed;
  const tools = { turn, prepared, readAllowed, editAllowed, acp: true, moves: true };
  // Built before the permission, since the approval titles are derived from these servers.
  const servers = workspaceServers(input, tools);
  return {
    permission: {
      ...allowed,
      attachments: prepared.attachments,
      ...approvalTitles(input, turn, servers, mcp, title),
      ...(releases && { brokerLedger: releases }),
      onSpoofedMcpTitle: warnOfSpoofedTitle,
    },
    mcpServers: [...servers, ...(mcp?.mcpServers ?? [])],
  };
}

function codexFields(
  input: AgentHostInputs,
  turn: Turn,
  prepared: PreparedTurn,
  policy: ChatGptPermission | undefined,
  { moves }: { moves: boolean },
) {
  // Without wiring a project may be read but not written; without a project, neither.
  // `chatGptPermission` can only take away from these two flags, so null access turns both off.
  const permission: ChatGptPermission = prepared.project
    ? chatGptPermission(
        policy ?? { readAllowed: true, writeAllowed: false },
        prepared.access,
        readOnly(input, prepared),
      )
    : { readAllowed: false, writeAllowed: false };
  const { readAllowed, writeAllowed } = permission;
  const tools = { turn, prepared, readAllowed, editAllowed: writeAllowed, acp: false, moves };
  const pictures = readAllowed ? prepared.pictures : [];
  return { permission, pictures, mcpServers: workspaceServers(input, tools) };
}

function readOnly({ userDataRoot }: AgentHostInputs, { readOnlyRoots }: PreparedTurn) {
  // The folder isn't a root to read: it is added to the denied roots, and only where there are
  // others to go with it.
  return { roots: readOnlyRoots, attachmentsFolder: join(userDataRoot, "attachments") };
}

function warnOfSpoofedTitle() {
  console.warn(
    "ACP MCP permission refused: the title names a Vantor server it was not attached under.",
  );
}

/** Only where the session has tools that can be called through Vantor. */
export function userMcpBridge(session: McpTurnSession | undefined): UserMcpBridge | undefined {
  // Both are needed: tools that can't be called, or a call without a list of tools, give no
  // bridge.
  if (!session?.tools || !session.call) return undefined;
  return {
    tools: () => session.tools?.() ?? [],
    // The session is looked at anew on each call, so if `call` has gone or returns nothing, the
    // provider gets a failed result. A rejection is passed on as it is.
    call: async (name, args, signal) =>
      (await session.call?.(name, args, signal)) ?? {
        ok: false,
        text: "MCP server is unavailable.",
      },
  };
}

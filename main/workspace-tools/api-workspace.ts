/*
 * Builds the tool host for one turn of a conversation, or answers null when the turn has no
 * project path, no access of its own or no right to read. Rights are worked out once to decide
 * what is offered, and the same function goes to the host, which asks again before each call. The
 * writable and read-only folders are put together once and shared by the file write and the move
 * tool.
 */
import type { ProjectCapability } from "../../common/project-access";
import { sharedPlaces } from "../agent/documents/vantor-folder";
import type { AgentHostInputs } from "../agent/turns/agent-host-inputs";
import type { TurnProjectAccess } from "../agent/turns/provider-permissions";
import type { Services } from "../services";
import { createWorkspaceReadToolHost } from "./api-tool-host";
import type { ToolExecutors } from "./memory-tool-host";
import type { WorkspaceAuthorization } from "./versioned-write";

interface ApiWorkspaceInput extends Pick<ToolExecutors, "move" | "externalWrite"> {
  userDataRoot: string;
  /**
   * Called at each use and not kept, so the services are needed only once a turn runs.
   */
  later(): Services;
  safeguardPatterns(): Promise<string[]>;
}

/** Gives a turn its tools when its model is called by Vantor itself; none when it may not read. */
export function createApiWorkspaces({
  userDataRoot,
  later,
  safeguardPatterns,
  move,
  externalWrite,
}: ApiWorkspaceInput): NonNullable<AgentHostInputs["claudeApiWorkspace"]> {
  return async (projectId, projectPath, mode, accesses, readOnlyRoots) => {
    // A turn can hold access to several projects. Writing is decided by this one alone, while
    // reading needs all of them.
    const own = accesses.find((access) => access.projectId === projectId);
    if (!projectPath || !own) return null;

    const mayAccess = (access: TurnProjectAccess, capability: ProjectCapability) =>
      later()
        .requireProjectAccess()
        .isAuthorized({ ...access, mode, projectName: "", providerId: "claude-api" }, capability);
    // The project must still lie at the path that the turn began with, or the tools would work in
    // a folder that the project has left. A lookup that fails counts as not held.
    async function isHeld(access: TurnProjectAccess) {
      const { projectId: rootId, projectPath: path } = access;
      const { resolveProjectPath } = later().projectRoots;
      const current = await resolveProjectPath({ rootId, relativePath: "" });
      return current === path && (await mayAccess(access, "read"));
    }
    /** What was allowed when the turn began may be revoked since, and the project elsewhere. */
    const authorize = async (): Promise<WorkspaceAuthorization> => {
      const security = later().requireSecurity();
      const [read, write, patterns, held] = await Promise.all([
        security.decision("filesystem.read"),
        security.decision("filesystem.write"),
        safeguardPatterns(),
        Promise.all(accesses.map((access) => isHeld(access).catch(() => false))),
      ]);
      // Where the policy says "ask", the user was asked for the project.
      const allowed = read !== "block" && held.every(Boolean);
      // One lost project closes reading for the whole turn, and writing with it. The right to
      // write is asked for only when the earlier conditions hold.
      const writeAllowed = allowed && write !== "block" && (await mayAccess(own, "write"));
      return { allowed, writeAllowed, safeguardPatterns: patterns };
    };

    const first = await authorize();
    if (!first.allowed) return null;
    const { root: tree, own: documents, readable } = sharedPlaces(userDataRoot, projectPath);
    const places = {
      // The model names its documents from the tree on, which is closed but for them.
      writableRoots: [projectPath, tree, ...documents],
      readOnlyRoots: [userDataRoot, tree, ...readOnlyRoots],
    };
    const { conversationId, turnId } = own;
    // The job is named by both ids: conversation "c1" and turn "t2" give "c1#t2".
    const turn = { conversationId, jobId: `${conversationId}#${turnId}` };
    return createWorkspaceReadToolHost({
      ...places,
      authorize,
      roots: [projectPath, ...documents, ...readOnlyRoots],
      readable,
      namedFrom: [tree],
      allowWrites: mode === "execute" && first.writeAllowed,
      git: later().agentGitTool,
      // A move gets the same places as the file write, so both keep to the same folders. The write
      // outside the project gets only the turn, as those places don't apply to it.
      move: (args, signal) => move(args, { ...turn, ...places }, signal),
      externalWrite: (args, signal) => externalWrite(args, turn, signal),
    });
  };
}

/*
 * Settles which projects a turn may touch before an agent gets it, by asking for one access after
 * another. requestProjectAccess first collects the possible roots, then asks to read the turn's
 * own project, to write it in execute mode, and to read each project that the message names. The
 * first "no" throws a TurnRefusal and leaves the later questions unasked. Answers are kept in
 * turn.accesses, whose entries are added closed and opened in place.
 */
import { HOST_PATH_STYLE, isInsideRoot } from "../../../base/path-containment";
import { wordsOfUser } from "../../../common/agent-answers";
import { TURN_NOTICES } from "../../../common/agent-events";
import type { AccessBlocker, AgentHostInputs } from "./agent-host-inputs";
import type { Turn } from "./conversation-lanes";
import type { ExecutionProject } from "./execution-project";
import { referencedPeerRoots, type WorkspaceRoot } from "./peer-projects";
import type { TurnProjectAccess } from "./provider-permissions";
import { TurnRefusal } from "./turn-end";

const BLOCKERS: Record<AccessBlocker, string> = {
  organization: "your organization's policy doesn't allow it.",
  unverified:
    "your organization's policy could not be verified. Choose “Refresh Team” in Settings → Vantor Account, or sign in there if you are signed out.",
  user: "your own settings don't allow it. You can change that in Settings → Vantor Security.",
};

/** The projects that the user lets the turn reach: its own, and those that the message names. */
export async function requestProjectAccess(
  input: AgentHostInputs,
  turn: Turn,
  project: ExecutionProject,
  typedText: string,
): Promise<WorkspaceRoot[]> {
  const { conversationId, turnId, mode, providerId } = turn;
  const roots = await openWorkspaceRoots(input, project);
  // In place before the first question, since a refusal or an abort further down leaves this
  // function by throwing.
  turn.keep({ stop: () => input.finishProjectAccess?.(conversationId, turnId) });

  /** While the user is asked, the turn holds the project already, so that a revoke finds it. */
  async function ask({ id, path }: ExecutionProject, capability: "read" | "write") {
    // Checked before and after the question: the turn may be stopped while the user thinks, and an
    // answer that comes later must not open anything.
    turn.signal.throwIfAborted();
    const asked = { projectId: id, projectPath: path };
    const question = { conversationId, turnId, ...asked, providerId, mode, capability };
    const allowed = (await input.authorizeProjectAccess?.(question)) ?? true;
    turn.signal.throwIfAborted();
    return allowed;
  }
  /** Not everybody who is refused was refused by the user. */
  async function refuse(capability: "read" | "write", denied: string): Promise<never> {
    // With no blocker to name, the plain denial text is shown instead.
    const blocker = await input.accessBlockedBy?.(capability);
    const reason = blocker && `Agents can't ${capability} project files: ${BLOCKERS[blocker]}`;
    throw new TurnRefusal(TURN_NOTICES.failed, reason ?? denied);
  }
  function hold({ id, path }: ExecutionProject): TurnProjectAccess {
    // The returned object is the one in the list, so setting a flag on it later opens the access
    // for whoever reads turn.accesses.
    const closed = { readAllowed: false, writeAllowed: false };
    const access = { conversationId, turnId, projectId: id, projectPath: path, ...closed };
    turn.accesses.push(access);
    return access;
  }

  const own = hold(project);
  own.readAllowed = await ask(project, "read");
  if (!own.readAllowed) await refuse("read", "Project access was denied.");
  // Outside execute mode nobody is asked about writing, and the flag stays false.
  own.writeAllowed = mode === "execute" && (await ask(project, "write"));
  if (mode === "execute" && !own.writeAllowed) {
    await refuse("write", "Project write access was denied.");
  }

  const named = referencedPeerRoots(wordsOfUser(typedText), roots);
  if (named.ambiguous.length > 0) {
    const names = named.ambiguous.join(", ");
    throw new TurnRefusal(TURN_NOTICES.failed, `Project reference is ambiguous: ${names}.`);
  }
  // Other projects are only ever opened for reading here; their writeAllowed stays false in
  // execute mode too.
  for (const peer of named.roots) {
    const access = hold(peer);
    access.readAllowed = await ask(peer, "read");
    if (!access.readAllowed) {
      throw new TurnRefusal(
        TURN_NOTICES.failed,
        `Project read access was denied for ${peer.name}.`,
      );
    }
  }
  // Compares by identity, so the named roots have to be the very objects from `roots`, not copies.
  return roots.filter((root) => root.execution || named.roots.includes(root));
}

/**
 * The turn's own project and every visible one that can be found. A folder of the own project may be
 * registered as well: named as another project, it would be closed to the turn's writing.
 */
async function openWorkspaceRoots(
  { projects }: AgentHostInputs,
  execution: ExecutionProject,
): Promise<WorkspaceRoot[]> {
  const [registered, summaries] = await Promise.all([
    projects.loadProjects(),
    projects.listProjects(),
  ]);
  const nameOf = (id: string) => summaries.find((each) => each.id === id)?.name || id;
  const peers = registered.filter(({ id, visible }) => visible && id !== execution.id);
  const found = await Promise.all(
    peers.map(async ({ id }) => {
      // A project whose folder can't be resolved drops out of the list and doesn't fail the turn.
      const path = await projects
        .resolveProjectPath({ rootId: id, relativePath: "" })
        .catch(() => undefined);
      // With the own project at /work/app, a registered /work/app/docs is left out, while
      // /work/lib stays.
      const isOther = path !== undefined && !isInsideRoot(execution.path, path, HOST_PATH_STYLE);
      return isOther ? [{ id, name: nameOf(id), path, execution: false }] : [];
    }),
  );
  return [{ ...execution, name: nameOf(execution.id), execution: true }, ...found.flat()];
}

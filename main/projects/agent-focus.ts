import type { AgentStatus } from "../../common/agent-status";
import type { Services } from "../services";
import type { ProjectRoot } from "./project-roots";

type FocusServices = Pick<Services, "projectRoots" | "requireAgentHost">;

/**
 * The window's panels stay with the project that the user chose for them until it is hidden or
 * gone, or until another project became the primary one.
 */
export async function followFocus(
  { projectRoots, requireAgentHost }: FocusServices,
  primaryBefore?: string,
): Promise<AgentStatus> {
  const host = requireAgentHost();
  const roots = await projectRoots.loadProjects();
  const focused = roots.find(({ id }) => id === host.status().focusedRootId);
  const isSamePrimary = primaryBefore === undefined || primaryBefore === firstOnShow(roots);
  return focused?.visible && isSamePrimary ? host.currentStatus() : host.syncPrimary();
}

/** In which new chats work. */
export async function primaryProject({
  projectRoots,
}: Pick<Services, "projectRoots">): Promise<string | undefined> {
  return firstOnShow(await projectRoots.loadProjects());
}

const firstOnShow = (roots: readonly ProjectRoot[]) => roots.find(({ visible }) => visible)?.id;

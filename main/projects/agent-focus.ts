import type { AgentStatus } from "../../common/agent-status";
import type { Services } from "../services";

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
  const isSamePrimary = primaryBefore === undefined || primaryBefore === roots[0]?.id;
  return focused?.visible && isSamePrimary ? host.currentStatus() : host.syncPrimary();
}

export async function primaryProject({
  projectRoots,
}: Pick<Services, "projectRoots">): Promise<string | undefined> {
  return (await projectRoots.loadProjects())[0]?.id;
}

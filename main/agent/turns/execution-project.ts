import type { ProjectRoots } from "../../projects/project-roots";

/** The project that a turn runs in. */
export interface ExecutionProject {
  id: string;
  path: string;
}

const UNAVAILABLE_BOUND_PROJECT =
  "This chat is bound to a project that is no longer in the workspace. Re-open the project or start a new chat.";

/**
 * The project that a conversation belongs to; the first one on show, or none, for a conversation
 * that belongs to no project yet. Throws when its project is gone: another one would be a surprise.
 */
export async function resolveExecution(
  projects: Pick<ProjectRoots, "loadProjects" | "resolveProjectPath">,
  boundId: string | null,
): Promise<ExecutionProject | null> {
  const roots = await projects.loadProjects();
  const root = roots.find(({ id, visible }) => (boundId === null ? visible : id === boundId));
  try {
    if (!root) throw new Error("No such project");
    const path = await projects.resolveProjectPath({ rootId: root.id, relativePath: "" });
    return { id: root.id, path };
  } catch {
    if (boundId !== null) throw new Error(UNAVAILABLE_BOUND_PROJECT);
    return null;
  }
}

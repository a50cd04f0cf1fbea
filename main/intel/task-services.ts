/*
 * Builds the task runner and the symbol index, which share one way to load the projects, and sends
 * the runner's events out through `broadcast`.
 */
import { TASKS_EVENT_CHANNEL } from "../../bridge/channels";
import type { ReadyServices, Services } from "../services";
import { createProjectTasks, type ProjectTasks } from "./project-tasks";
import { createWorkspaceSymbols, type WorkspaceSymbols } from "./workspace-symbols";

export interface TaskServices {
  projectTasks: ProjectTasks;
  workspaceSymbols: WorkspaceSymbols;
}

export function createTaskServices(
  { broadcast, userDataRoot }: ReadyServices,
  later: () => Services,
): TaskServices {
  // `later` is called at each load, so `projectRoots` isn't needed while this factory runs.
  const loadProjects = () => later().projectRoots.loadProjects();
  return {
    projectTasks: createProjectTasks({
      loadProjects,
      emit: (event) => broadcast(TASKS_EVENT_CHANNEL, event),
    }),
    workspaceSymbols: createWorkspaceSymbols(userDataRoot, loadProjects),
  };
}

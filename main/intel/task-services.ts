import { TASKS_EVENT_CHANNEL } from "../../bridge/channels";
import type { ReadyServices, Services } from "../services";
import { createProjectTasks, type ProjectTasks } from "./project-tasks";

export interface TaskServices {
  projectTasks: ProjectTasks;
}

export function createTaskServices(
  { broadcast }: ReadyServices,
  later: () => Services,
): TaskServices {
  return {
    projectTasks: createProjectTasks({
      loadProjects: () => later().projectRoots.loadProjects(),
      emit: (event) => broadcast(TASKS_EVENT_CHANNEL, event),
    }),
  };
}

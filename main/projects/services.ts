import type { Services } from "../services";
import { createProjectRoots, type ProjectRoots } from "./project-roots";

export interface ProjectServices {
  projectRoots: ProjectRoots;
}

export function createProjectServices({ userDataRoot }: Services): ProjectServices {
  return {
    projectRoots: createProjectRoots(userDataRoot),
  };
}

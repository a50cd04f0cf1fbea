import type { Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: filled as the services arrive
export interface ProjectServices {}

export function createProjectServices(_services: Services): ProjectServices {
  return {};
}

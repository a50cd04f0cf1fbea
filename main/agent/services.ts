import type { Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: filled as the services arrive
export interface AgentServices {}

export function createAgentServices(_services: Services): AgentServices {
  return {};
}

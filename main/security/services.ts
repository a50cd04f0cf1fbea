import type { Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: filled as the services arrive
export interface SecurityServices {}

export function createSecurityServices(_services: Services): SecurityServices {
  return {};
}

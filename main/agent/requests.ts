import type { Services } from "../services";
import { registerAgentHostRequests } from "./agent-requests";
import { registerComposerRequests } from "./composer/composer-requests";

/** Registers every request channel of this subsystem. */
export function registerAgentRequests(services: Services): void {
  registerAgentHostRequests(services);
  registerComposerRequests(services);
}

import type { Services } from "../services";
import { registerAgentHostRequests } from "./agent-channels";
import { registerComposerRequests } from "./composer/composer-channels";

/** Registers every request channel of this subsystem. */
export function registerAgentRequests(services: Services): void {
  registerAgentHostRequests(services);
  registerComposerRequests(services);
}

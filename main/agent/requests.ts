import type { Services } from "../services";

/** Registers every request channel of this subsystem. */
export function registerAgentRequests(_services: Services): void {}

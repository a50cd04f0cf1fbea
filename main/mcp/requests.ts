import type { Services } from "../services";

/** Registers every request channel of this subsystem. */
export function registerMcpRequests(_services: Services): void {}

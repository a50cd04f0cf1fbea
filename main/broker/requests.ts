import type { Services } from "../services";

/** Registers every request channel of this subsystem. */
export function registerBrokerRequests(_services: Services): void {}

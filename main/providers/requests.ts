import type { Services } from "../services";

/** Registers every request channel of this subsystem. */
export function registerProviderRequests(_services: Services): void {}

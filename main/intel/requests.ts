import type { Services } from "../services";

/** Registers every request channel of this subsystem. */
export function registerIntelRequests(_services: Services): void {}

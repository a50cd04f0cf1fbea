import type { Services } from "../services";

/** Registers every request channel of this subsystem. */
export function registerSecurityRequests(_services: Services): void {}

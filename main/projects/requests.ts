import type { Services } from "../services";

/** Registers every request channel of this subsystem. */
export function registerProjectRequests(_services: Services): void {}

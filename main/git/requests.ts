import type { Services } from "../services";

/** Registers every request channel of this subsystem. */
export function registerGitRequests(_services: Services): void {}

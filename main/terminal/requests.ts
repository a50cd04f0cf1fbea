import type { Services } from "../services";

/** Registers every request channel of this subsystem. */
export function registerTerminalRequests(_services: Services): void {}

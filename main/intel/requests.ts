import type { Services } from "../services";
import { registerSearchRequests } from "./search-requests";
import { registerTaskRequests } from "./task-requests";

/** Registers every request channel of this subsystem. */
export function registerIntelRequests(services: Services): void {
  registerSearchRequests(services);
  registerTaskRequests(services);
}

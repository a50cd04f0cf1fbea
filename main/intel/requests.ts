import type { Services } from "../services";
import { registerSearchRequests } from "./search-requests";

/** Registers every request channel of this subsystem. */
export function registerIntelRequests(services: Services): void {
  registerSearchRequests(services);
}

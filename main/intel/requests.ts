/*
 * Passes the same services to the registration function of each area in turn: search, languages,
 * tasks, workspace symbols and dependencies. Nothing is returned to the caller.
 */
import type { Services } from "../services";
import { registerDependencyRequests } from "./dependency-requests";
import { registerLanguageRequests } from "./language-requests";
import { registerSearchRequests } from "./search-requests";
import { registerTaskRequests } from "./task-requests";
import { registerWorkspaceSymbolRequests } from "./workspace-symbol-requests";

/** Registers every request channel of this subsystem. */
export function registerIntelRequests(services: Services): void {
  registerSearchRequests(services);
  registerLanguageRequests(services);
  registerTaskRequests(services);
  registerWorkspaceSymbolRequests(services);
  registerDependencyRequests(services);
}

/*
 * Hands the one services object to a fixed run of registration functions, from project roots
 * through files, documents and knowledge to scope and estate. The calls are made in order and
 * nothing here catches, so an error thrown by one keeps the later ones from running.
 */
import type { Services } from "../services";
import { registerDocumentRequests } from "./document-requests";
import { registerEstateRequests } from "./estate-requests";
import { registerFileRequests } from "./file-requests";
import { registerKnowledgeRequests } from "./knowledge-requests";
import { registerProjectAccessRequests, registerProjectRootRequests } from "./project-requests";
import { registerQuickOpenRequests } from "./quick-open";
import { registerScopeRequests } from "./scope-requests";

/** Registers every request channel of this subsystem. */
export function registerProjectRequests(services: Services): void {
  registerProjectRootRequests(services);
  registerProjectAccessRequests(services);
  registerFileRequests(services);
  registerQuickOpenRequests(services);
  registerDocumentRequests(services);
  registerKnowledgeRequests(services);
  registerScopeRequests(services);
  registerEstateRequests(services);
}

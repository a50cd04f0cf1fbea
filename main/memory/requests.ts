/*
 * Hands the same `services` to the engine, document and hosted registrars in turn, so that one
 * call sets up the requests of all three.
 */
import type { Services } from "../services";
import { registerMemoryDocumentRequests } from "./documents/document-requests";
import { registerMemoryEngineRequests } from "./engine/engine-requests";
import { registerHostedMemoryRequests } from "./hosted/hosted-requests";

/** Registers every request channel of this subsystem. */
export function registerMemoryRequests(services: Services): void {
  registerMemoryEngineRequests(services);
  registerMemoryDocumentRequests(services);
  registerHostedMemoryRequests(services);
}

/*
 * Merges the engine, document and hosted services of memory into one flat object.
 */
import type { ReadyServices, Services } from "../services";
import {
  createMemoryDocumentServices,
  type MemoryDocumentServices,
} from "./documents/document-services";
import { createMemoryEngineServices, type MemoryEngineServices } from "./engine/engine-services";
import { createHostedMemoryServices, type HostedMemoryServices } from "./hosted/hosted-services";

export interface MemoryServices
  extends MemoryEngineServices,
    MemoryDocumentServices,
    HostedMemoryServices {}

/**
 * `later` is only handed on, not called here. If two parts used the same name, the one spread last
 * would win.
 */
export function createMemoryServices(ready: ReadyServices, later: () => Services): MemoryServices {
  return {
    ...createMemoryEngineServices(ready, later),
    ...createMemoryDocumentServices(ready, later),
    ...createHostedMemoryServices(ready, later),
  };
}

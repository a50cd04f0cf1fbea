import type { ReadyServices, Services } from "../services";
import type { LocalMemory } from "./local-memory";

export interface MemoryEngineServices {
  /** Starts the engine when it must. Fails with why there is none. */
  localMemory?(): Promise<LocalMemory>;
}

export function createMemoryEngineServices(
  _ready: ReadyServices,
  _later: () => Services,
): MemoryEngineServices {
  return {};
}

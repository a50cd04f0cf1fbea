/*
 * Builds the hosted services from a settings store alone, made from the user data root; `_later`
 * is never called.
 */
import type { ReadyServices, Services } from "../services";
import { createQuorleStore, type QuorleStore } from "./quorle-file";

export interface HostedMemoryServices {
  memoryFile: QuorleStore;
}

export function createHostedMemoryServices(
  { userDataRoot }: ReadyServices,
  _later: () => Services,
): HostedMemoryServices {
  return { memoryFile: createQuorleStore(userDataRoot) };
}

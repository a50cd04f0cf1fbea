import type { ReadyServices, Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: its services follow.
export interface ProviderServices {}

export function createProviderServices(
  _ready: ReadyServices,
  _later: () => Services,
): ProviderServices {
  return {};
}

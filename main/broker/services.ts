import type { ReadyServices, Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: its services follow.
export interface BrokerServices {}

export function createBrokerServices(
  _ready: ReadyServices,
  _later: () => Services,
): BrokerServices {
  return {};
}

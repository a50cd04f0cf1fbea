import type { ReadyServices, Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: its services follow.
export interface IntelServices {}

export function createIntelServices(_ready: ReadyServices, _later: () => Services): IntelServices {
  return {};
}

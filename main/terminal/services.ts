import type { ReadyServices, Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: its services follow.
export interface TerminalServices {}

export function createTerminalServices(
  _ready: ReadyServices,
  _later: () => Services,
): TerminalServices {
  return {};
}

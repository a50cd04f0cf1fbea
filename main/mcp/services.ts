import type { ReadyServices, Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: its services follow.
export interface McpServices {}

export function createMcpServices(_ready: ReadyServices, _later: () => Services): McpServices {
  return {};
}

import type { ReadyServices, Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: its services follow.
export interface WorkspaceToolServices {}

export function createWorkspaceToolServices(
  _ready: ReadyServices,
  _later: () => Services,
): WorkspaceToolServices {
  return {};
}

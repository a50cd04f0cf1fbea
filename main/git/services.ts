import type { ReadyServices, Services } from "../services";

// biome-ignore lint/suspicious/noEmptyInterface: its services follow.
export interface GitServices {}

export function createGitServices(_ready: ReadyServices, _later: () => Services): GitServices {
  return {};
}

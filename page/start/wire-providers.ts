import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** Here come the page of the agent providers, and what stands beside it in the settings. */
export function wireProviders(_panels: Panels, _workspace: Workspace): void {}

import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** Here come the terminals. */
export function wireTerminal(_panels: Panels, _workspace: Workspace): void {}

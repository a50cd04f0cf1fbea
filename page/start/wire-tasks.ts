import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** Here come the tasks and the problems. */
export function wireTasks(_panels: Panels, _workspace: Workspace): void {}

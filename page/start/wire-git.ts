import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** Here come the source control panel and the search. */
export function wireGit(_panels: Panels, _workspace: Workspace): void {}

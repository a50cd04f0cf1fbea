import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** Here come the language services, and what is known of the projects' code. */
export function wireLanguages(_panels: Panels, _workspace: Workspace): void {}

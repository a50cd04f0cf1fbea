import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** Here come the page of outside MCP servers. */
export function wireMcp(_panels: Panels, _workspace: Workspace): void {}

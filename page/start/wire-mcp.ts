import { mountMcp } from "../mcp/mcp-settings-page";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** The page of outside MCP servers. */
export function wireMcp(panels: Panels, { focusedProjectId }: Workspace): void {
  panels.mcp = mountMcp(focusedProjectId);
  // Agents' turns find out which tools a server has.
  vantor.agent.onEvent(({ kind }) => {
    if (kind === "exit") panels.mcp?.refreshProjects();
  });
}

import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** The agent column and the list of chats. What the chat's mount returns becomes `panels.chat`. */
export function wireChat(_panels: Panels, _workspace: Workspace): void {
  requireRegion(SINGLE_REGIONS.jobs);
}

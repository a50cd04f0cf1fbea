import { mountTerminal } from "../terminal/terminal-panel";
import type { Panels } from "./panels";
import type { Workspace } from "./workspace";

/** New terminals start in the focused project. What they show can go into the chat. */
export function wireTerminal(panels: Panels, workspace: Workspace): void {
  mountTerminal({
    chosenProjectId: workspace.chosenProjectId,
    reviewDraft: async (draft) => (await panels.chat?.insertTerminalReview(draft)) ?? false,
    hidePane: () => panels.shell?.hideBottom(),
  });
}

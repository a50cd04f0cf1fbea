/*
 * Loads the workspace into the shared `panel` and reports to the current chat's course whether
 * execute mode lacks a project root.
 */
import { createLatestRequest } from "../shell/latest-request";
import type { PanelState } from "./chat-state";
import type { Follow } from "./turn-course";

/** Whether the shown chat has a project to work in. Execute needs one. */
export function createWorkspaceContext(panel: PanelState, follow: Follow) {
  const latest = createLatestRequest();

  function noteExecuteFocus() {
    const { current: chat, mode, workspace } = panel;
    const isMissing = mode === "execute" && !workspace?.rootId;
    if (chat) follow(chat, { from: "project", isMissing });
  }

  async function refresh() {
    try {
      await latest(vantor.agent.workspace(), (context) => {
        // The user may have changed chats during the request, so an answer about another chat is
        // dropped. With no current chat it is kept, but nothing is reported.
        if (panel.current && context.conversationId !== panel.current.id) return;
        panel.workspace = context;
        noteExecuteFocus();
      });
    } catch {
      panel.workspace = null;
    }
  }

  return { refresh, noteExecuteFocus };
}

import { createLatestRequest } from "../shell/latest-request";
import type { PanelState } from "./chat-state";
import { chatStatus } from "./status-texts";

/** Whether the shown chat has a project to work in. Execute needs one. */
export function createWorkspaceContext(panel: PanelState, redraw: () => void) {
  const latest = createLatestRequest();

  /** Advice only: the message can be sent all the same. */
  function noteExecuteFocus() {
    const { current: chat, mode, workspace } = panel;
    if (!chat || chat.running || chat.activity.visible) return;
    const lacksProject = mode === "execute" && !workspace?.rootId;
    if (lacksProject) Object.assign(chat, chatStatus("needsProject"));
    else if (chat.status === "needsProject") {
      Object.assign(chat, { status: undefined, statusText: "" });
    }
    redraw();
  }

  async function refresh() {
    try {
      await latest(vantor.agent.workspace(), (context) => {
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

import type { HeldTurn, PanelState } from "./chat-state";

export type HeldTurns = ReturnType<typeof createHeldTurns>;

/** The message that the safeguard holds back until the user insists or lets it go. */
export function createHeldTurns(panel: PanelState, redraw: () => void) {
  /** The main process knows already. */
  function clear(conversationId: string) {
    if (panel.held?.conversationId === conversationId) panel.held = null;
    redraw();
  }

  function drop() {
    if (!panel.held) return;
    clear(panel.held.conversationId);
    vantor.agent.safeguardDismiss().catch(() => undefined);
  }

  return {
    hold(turn: HeldTurn) {
      panel.held = turn;
      redraw();
    },
    clear,
    drop,
    /** The user has changed what was held: it is not meant any more. */
    dropIfChanged() {
      const { held, draft, mode } = panel;
      if (held?.draft !== draft || held.mode !== mode) drop();
    },
  };
}

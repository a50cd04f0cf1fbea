/*
 * Writes the agent panel's head from the shared panel state. `draw` reads that state afresh and
 * keeps nothing itself, so it has to run again after the state changes. `showKnowledge` takes its
 * names from the caller and touches only its own line.
 */
import { elements } from "../shell/elements";
import { setText } from "../shell/set-text";
import type { PanelState } from "./chat-state";
import { UNTITLED } from "./chat-turns";
import { agentTurnState, STATUS } from "./status-texts";

const AVAILABILITY = {
  ready: "Provider ready",
  unwired: STATUS.unwired,
  unavailable: STATUS.noProvider,
};

/** Which chat is on show, who answers in it, and how its last turn went. */
export function createPanelHead(panel: PanelState) {
  const { title, provider, turnState, knowledge, connect } = elements({
    title: "#agent-title",
    provider: "#agent-provider",
    turnState: "#agent-turn-state",
    knowledge: "#agent-knowledge",
    connect: "#agent-connect",
  });

  return {
    draw() {
      const { current, providerName, modelLabel } = panel;
      // An empty title counts as none here, hence `||` and not `??`.
      setText(title, current?.title || UNTITLED);
      // A ready provider without a name falls back to "Provider ready"; one that isn't ready shows
      // its availability text even if its name is known.
      const isNamed = panel.provider === "ready" && providerName !== "";
      const name = isNamed ? providerName : AVAILABILITY[panel.provider];
      const hasModel = providerName !== "" && modelLabel !== "";
      setText(provider, hasModel ? `${name} · ${modelLabel}` : name);
      // Narrow panels cut it.
      provider.title = provider.textContent;
      // At the start nobody knows yet.
      connect.hidden = panel.provider !== "unavailable" || current === null;
      const state = agentTurnState(current?.course.status);
      // Without a state the text and the data attribute are emptied too, so nothing of an earlier
      // chat stays behind.
      turnState.hidden = state === undefined;
      setText(turnState, state ?? "");
      turnState.dataset.state = state ?? "";
    },
    showKnowledge(names: readonly string[]) {
      knowledge.hidden = names.length === 0;
      knowledge.textContent =
        names.length > 0 ? `Knowledge: ${names.join(", ")}` : "No knowledge available to Agent";
    },
  };
}

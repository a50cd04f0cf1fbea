/*
 * Sets up the cards of two providers that are connected with an API key. The connect button sends
 * no request itself: it hands the card and the request to the key dialog, which paints the answer
 * into that same card. The other buttons go through the card's own handlers. Each painted view
 * sets the buttons anew, and the Claude card also lists its models.
 */
import {
  type ClaudeApiConnection,
  isApiConnection,
  isClaudeApiConnection,
  type OpenAiApiConnection,
} from "../../common/provider-snapshots";
import type { KeyTarget } from "./key-dialog";
import { createModelList, modelPatch } from "./model-list";
import { type CardHooks, createProviderCard, type ProviderCard } from "./provider-card";

type OpenKeyDialog = (target: KeyTarget) => void;

export function mountOpenAiApiCard(hooks: CardHooks, openKeyDialog: OpenKeyDialog) {
  // The callback names `card` before it is assigned. That works because `createProviderCard` only
  // keeps the callback and calls it when a view is painted.
  const card = createProviderCard(
    { name: "openai-api", isView: isApiConnection, paint: (view) => paintButtons(card, view) },
    hooks,
  );
  const request = vantor.agent.openAiApiConnect;
  card
    .button("connect")
    .addEventListener("click", () => openKeyDialog({ title: "OpenAI API key", card, request }));
  card.onPress("disconnect", vantor.agent.openAiApiDisconnect);
  card.onOpen("usage", vantor.agent.openAiApiUsage);
  return card;
}

export function mountClaudeApiCard(hooks: CardHooks, openKeyDialog: OpenKeyDialog) {
  let selectedModel: string | null = null;
  const card = createProviderCard(
    { name: "claude-api", isView: isClaudeApiConnection, paint },
    hooks,
  );
  const showModels = createModelList(card.part("models"), (id, isEnabled) =>
    card.changeSettings(modelPatch("claude-api", id, isEnabled, selectedModel)),
  );

  function paint(view: ClaudeApiConnection) {
    // Taken over before the rows are shown, so that a click on a row is compared with the choice
    // of the same view. `modelPatch` clears the choice only when the two ids match.
    selectedModel = view.selectedModel;
    paintButtons(card, view);
    card.part("models-block").hidden = !view.connected;
    showModels(view.models, "No models loaded yet.");
  }

  const request = vantor.agent.claudeApiConnect;
  card
    .button("connect")
    .addEventListener("click", () => openKeyDialog({ title: "Anthropic API key", card, request }));
  card.onPress("disconnect", vantor.agent.claudeApiDisconnect);
  card.onOpen("usage", vantor.agent.claudeApiUsage);
  return card;
}

function paintButtons(card: ProviderCard, view: OpenAiApiConnection | ClaudeApiConnection) {
  // While a connection is pending but not yet made, both buttons are disabled.
  card.button("connect").disabled = view.connected || view.pending;
  card.button("disconnect").disabled = !view.connected;
}

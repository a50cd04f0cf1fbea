/*
 * Sets up the ChatGPT card: sign-in, sign-out, refresh, account usage and the list of models. Each
 * view that passes its check reaches `paint`, which sets the buttons, writes the usage lines anew
 * and updates the model rows. The chosen model is kept from the last view, because a change in the
 * list needs it to build the patch.
 */
import { type ChatGptConnection, isConnection } from "../../common/provider-snapshots";
import { el } from "../shell/element";
import { chatGptUsageLines } from "./chatgpt-usage";
import { createModelList, modelPatch } from "./model-list";
import { type CardHooks, createProviderCard } from "./provider-card";

export function mountChatGptCard(hooks: CardHooks) {
  const { agent } = vantor;
  // Null until the first view; switching off a model then changes only its own flag.
  let selectedModel: string | null = null;
  const card = createProviderCard({ name: "openai-chatgpt", isView: isConnection, paint }, hooks);
  const showModels = createModelList(card.part("models"), (id, isEnabled) =>
    card.changeSettings(modelPatch("openai-chatgpt", id, isEnabled, selectedModel)),
  );

  function paint(view: ChatGptConnection) {
    const { connected, pending, usage, models } = view;
    selectedModel = view.selectedModel;
    card.button("sign-in").disabled = connected || pending;
    card.button("sign-out").disabled = !connected;
    card.part("account").hidden = !connected;
    card.part("usage").replaceChildren(...usageLines(usage).map((line) => el("p", {}, line)));
    card.part("models-block").hidden = !connected;
    showModels(models, "No models loaded yet. Start the runtime, then refresh.");
  }

  card.onPress("sign-in", agent.chatGptSignIn);
  card.onPress("sign-out", agent.chatGptSignOut);
  // `onPress` does not enable its button and `paint` leaves this one alone, so without this line
  // nothing here would enable it before its first press.
  card.button("refresh").disabled = false;
  card.onPress("refresh", agent.chatGptRefresh);
  card.onOpen("usage-link", agent.chatGptUsage);
  return card;
}

function usageLines(usage: ChatGptConnection["usage"]) {
  // No usage at all means that nothing has arrived yet, while usage with `reported` false is an
  // answer that holds no numbers. The two get different texts.
  if (!usage) return ["Waiting for rate-limit snapshot from the Codex app-server…"];
  return usage.reported ? chatGptUsageLines(usage) : ["The provider did not report account usage."];
}

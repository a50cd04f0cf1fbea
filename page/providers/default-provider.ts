import { isOneOf } from "../../common/checks";
import { type AgentCatalog, agentModelChoices } from "../../common/model-choices";
import type { ProviderConnections } from "../../common/provider-snapshots";
import { PROVIDER_IDS, PROVIDER_NAMES, type ProviderId } from "../../common/settings";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { createFocusKeeper } from "../shell/keep-focus";

/** What each provider has told last. */
export type ProviderSnapshots = Partial<ProviderConnections>;

/** The choice of the provider for new chats, among those that are connected. */
export function mountDefaultProvider(onApply: (id: ProviderId) => Promise<unknown>) {
  const { hint, select, apply, model } = elements({
    hint: "#settings-default-hint",
    select: "select#settings-default-provider",
    apply: "button#settings-provider-apply",
    model: "#settings-selected-model",
  });
  const keepFocus = createFocusKeeper([apply], apply);
  let offered = "";
  let saved: ProviderId | undefined;
  /** What the user has chosen, until it is applied. */
  let picked = "";

  function showApply() {
    apply.disabled = !isOneOf(select.value, PROVIDER_IDS);
  }

  select.addEventListener("change", () => {
    picked = select.value;
    showApply();
  });
  apply.addEventListener("click", async () => {
    const chosen = select.value;
    apply.disabled = true;
    if (isOneOf(chosen, PROVIDER_IDS)) await onApply(chosen);
    showApply();
    keepFocus();
  });

  return function show(snapshots: ProviderSnapshots, claudeModel: string | null) {
    const connected = PROVIDER_IDS.filter((id) => snapshots[id]?.connected);
    const nowSaved = PROVIDER_IDS.find((id) => snapshots[id]?.selected);
    if (nowSaved !== saved) picked = "";
    saved = nowSaved;
    const isOffered = (id: unknown) => isOneOf(id, connected);
    const chosen = [picked, saved, select.value].find(isOffered);
    if (offered !== connected.join()) {
      offered = connected.join();
      const options = connected.map((value) => el("option", { value }, PROVIDER_NAMES[value]));
      const none = connected.length === 0 ? "Connect a provider first" : "Select a provider";
      select.replaceChildren(...(chosen ? [] : [el("option", { value: "" }, none)]), ...options);
    }
    if (chosen) select.value = chosen;
    select.disabled = connected.length === 0;
    // To be connected is not enough: no chat uses a provider that is not the default.
    hint.hidden = connected.length === 0 || isOffered(saved);
    showApply();
    const catalog = agentCatalog(chosen ?? null, snapshots, { selectedModel: claudeModel });
    model.textContent = agentModelChoices(catalog).selected ?? "";
  };
}

/** What the rules of the pickers go by. The Claude account's own choice stands in the settings. */
export function agentCatalog(
  provider: ProviderId | null,
  snapshots: ProviderSnapshots,
  claudeChoice: { selectedModel: string | null; selectedEffort?: string | null },
): AgentCatalog {
  const { claude } = snapshots;
  return {
    provider,
    chatGpt: snapshots["openai-chatgpt"] ?? null,
    openAiApi: snapshots["openai-api"] ?? null,
    claudeAccount: claude ? { connected: claude.connected, ...claudeChoice } : null,
    claudeApi: snapshots["claude-api"] ?? null,
    cursor: snapshots.cursor ?? null,
  };
}

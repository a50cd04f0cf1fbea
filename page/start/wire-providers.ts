import {
  agentCatalogPatch,
  agentEffortChoices,
  agentModelChoices,
} from "../../common/model-choices";
import { agentCatalog, type ProviderSnapshots } from "../providers/default-provider";
import { mountInstalledTools } from "../providers/installed-tools";
import { mountProviders } from "../providers/providers-page";
import { mountVantormeter } from "../providers/usage-meter-card";
import { gathered } from "../shell/gathered";
import { createLatestRequest } from "../shell/latest-request";
import type { Panels } from "./panels";

/** The page of the agent providers, and what of it the chat's pickers offer. */
export function wireProviders(panels: Panels): void {
  const latest = createLatestRequest();
  const nothing = { choices: [], selected: null };
  let snapshots: ProviderSnapshots = {};
  let picksUnderWay = 0;
  const showChoicesSoon = gathered(showChoices);

  const providers = mountProviders({
    // At the start each provider tells how it stands, some twice.
    onProviderReady: gathered(() => {
      void panels.chat?.refreshProvider();
      panels.mcp?.refreshProjects();
    }),
    onCatalog({ "openai-api": _withoutChoice, ...told }) {
      snapshots = told;
      showChoicesSoon();
    },
  });

  function showChoices() {
    latest(vantor.settings.get(), ({ defaultProvider, providerModel, providerEffort }) => {
      // Picked since then, the user would see the choice before that one again.
      if (picksUnderWay > 0) return;
      const catalog = agentCatalog(defaultProvider, snapshots, {
        selectedModel: providerModel.claude ?? null,
        selectedEffort: providerEffort.claude ?? null,
      });
      panels.chat?.setModels(agentModelChoices(catalog));
      panels.chat?.setEfforts(agentEffortChoices(catalog));
      providers.showClaudeModel(providerModel.claude ?? null);
    }).catch(() => {
      panels.chat?.setModels(nothing);
      panels.chat?.setEfforts(nothing);
    });
  }

  /** For the default provider. */
  async function storePick(kind: "model" | "effort", id: string) {
    picksUnderWay += 1;
    try {
      const { defaultProvider } = await vantor.settings.get();
      if (defaultProvider)
        await vantor.settings.patch(agentCatalogPatch(defaultProvider, kind, id));
    } catch {
      // The pickers go back to what is stored.
    }
    picksUnderWay -= 1;
    showChoices();
  }

  const installedTools = mountInstalledTools();
  mountVantormeter();
  void providers.loadPath();
  panels.providers = {
    refresh: providers.refresh,
    storePick,
    /** Whoever opens the advanced settings sees the paths and the tools as they are now. */
    loadPath() {
      void providers.loadPath();
      void installedTools.refresh(false);
    },
  };
}

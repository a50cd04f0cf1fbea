/*
 * Assembles the provider side of the main process: sessions, selection, adapters, actions, the
 * usage meter and the tool inventory. Besides what it returns, it fills in objects that it was
 * handed in ready, for the agent and the status strip. What is only there once all services are
 * put together is reached through later(), which is called here inside functions and never while
 * assembling.
 */
import { VANTORMETER_EVENT_CHANNEL } from "../../bridge/channels";
import { type Lazy, lazy } from "../../common/lazy";
import type { AgentHostInputs } from "../agent/turns/agent-host-inputs";
import { appFolder, resourcesFolder } from "../core/build-facts";
import type { ReadyServices, Services } from "../services";
import { createAcpServices } from "./acp/acp-services";
import { createClaudeApiSession } from "./claude-api/claude-api";
import { createCodexServices } from "./codex/codex-services";
import { createProviderActions } from "./provider-actions";
import { createProviderAdapters } from "./provider-adapters";
import { createProviderSelection, type ProviderSelection } from "./provider-selection";
import { type ProviderSessions, providerStates } from "./provider-sessions";
import { createToolInventoryService, type ToolInventory } from "./tools/tool-inventory";
import { createVantormeterSession } from "./usage/usage-meter";

export interface ProviderServices {
  providerSessions: ProviderSessions;
  providerSelection: ProviderSelection;
  providerActions: ReturnType<typeof createProviderActions>;
  requireToolInventory: Lazy<ToolInventory>;
  requireVantormeter: Lazy<ReturnType<typeof createVantormeterSession>>;
}

export function createProviderServices(
  ready: ReadyServices,
  later: () => Services,
): ProviderServices {
  const { agentHostParts, agentProviders, desktop, settings, statusStripSources } = ready;
  const { broadcast, userDataRoot } = ready;

  const { requireChatGpt, requireOpenAiApi } = createCodexServices(ready, later);
  const { requireClaudeAccount, requireCursorAccount } = createAcpServices(ready, later);
  const requireClaudeApi = lazy(() =>
    createClaudeApiSession({
      keyring: later().requireKeyring(),
      // The selection is built from the sessions, yet this session publishes to the selection.
      // Going through later() at the time of the call breaks that circle.
      onStatus: (view) => later().providerSelection.publish(view),
    }),
  );
  // The same record goes to the selection, the adapters, the states and the actions, so all of
  // them share one lazy per provider.
  const providerSessions: ProviderSessions = {
    "openai-chatgpt": requireChatGpt,
    "openai-api": requireOpenAiApi,
    claude: requireClaudeAccount,
    "claude-api": requireClaudeApi,
    cursor: requireCursorAccount,
  };
  const providerSelection = createProviderSelection(ready, providerSessions);

  const isKeyringUnlocked = () => later().requireKeyring().isUnlocked();
  // Filled in place and not replaced, so that whoever already holds this object sees the adapters
  // too.
  Object.assign(agentProviders, createProviderAdapters(providerSessions, isKeyringUnlocked));
  const requireVantormeter = lazy(() => createVantormeterSession(userDataRoot));
  Object.assign(agentHostParts, {
    modelFor: providerSelection.modelForProvider,
    // The broadcast carries the view after recording, so record must finish first; when it fails,
    // nothing is sent and the caller gets the error. The broadcast itself is not waited for.
    async recordUsage(providerId, usage) {
      void broadcast(
        VANTORMETER_EVENT_CHANNEL,
        await requireVantormeter().record(providerId, usage),
      );
    },
  } satisfies Partial<AgentHostInputs>);
  statusStripSources.providers = providerStates(providerSessions);

  // The inventory gets codexPath and cursorPath as functions, so it asks for the user's choice at
  // each search and a later change counts.
  return {
    providerSessions,
    requireVantormeter,
    requireToolInventory: lazy(() =>
      createToolInventoryService({
        appFolder,
        resourcesFolder,
        openExternal: desktop.openUrl,
        codexPath: providerSelection.codexPath,
        cursorPath: providerSelection.cursorPath,
      }),
    ),
    providerSelection,
    providerActions: createProviderActions({
      desktop,
      settings,
      sessions: providerSessions,
      selection: providerSelection,
    }),
  };
}

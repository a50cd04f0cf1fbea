/*
 * Installs the release ledger in the agent host's parts at once, and hands out the Claude account
 * session behind a lazy wrapper, wired to settings, desktop and provider selection.
 */
import { type Lazy, lazy } from "../../base/lazy";
import { quietly } from "../agent/quietly";
import { appFolder, applicationExecutable, resourcesFolder } from "../core/build-facts";
import type { ReadyServices, Services } from "../services";
import { createMcpReleaseLedger } from "./acp-release-ledger";
import type { ClaudeAccountSession } from "./acp-sessions";
import { createClaudeAccountSession } from "./claude-account";

/** The agents that are spoken to over the Agent Client Protocol. */
export function createAcpServices(
  { agentHostParts, desktop, settings }: ReadyServices,
  later: () => Services,
): { requireClaudeAccount: Lazy<ClaudeAccountSession> } {
  agentHostParts.createMcpReleaseLedger = createMcpReleaseLedger;
  return {
    requireClaudeAccount: lazy(() =>
      createClaudeAccountSession({
        adapter: { appFolder, resourcesFolder, applicationExecutable },
        // Loads the settings at each call, so a new choice counts without another session. Null
        // means that nothing was chosen.
        async choice() {
          const { providerModel, providerEffort } = await settings.load();
          return { model: providerModel.claude ?? null, effort: providerEffort.claude ?? null };
        },
        openExternal: (url) => void quietly(() => desktop.openUrl(url)),
        // The full services are asked for when a status arrives, not while they are still being
        // put together.
        onStatus: (view) => later().providerSelection.publish(view),
      }),
    ),
  };
}

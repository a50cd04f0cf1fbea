import { join } from "node:path";
import { quietly } from "../../../base/quietly";
import { type Lazy, lazy } from "../../../common/lazy";
import type { ClaudeAccountConnection, CursorConnection } from "../../../common/provider-snapshots";
import { appFolder, applicationExecutable, resourcesFolder } from "../../core/build-facts";
import type { ReadyServices, Services } from "../../services";
import { createMcpReleaseLedger } from "./acp-release-ledger";
import type { ClaudeAccountSession, CursorAccountSession } from "./acp-sessions";
import { createClaudeAccountSession } from "./claude-account";
import { createCursorAccountSession } from "./cursor-account";

interface AcpServices {
  requireClaudeAccount: Lazy<ClaudeAccountSession>;
  requireCursorAccount: Lazy<CursorAccountSession>;
}

/** The agents that are spoken to over the Agent Client Protocol. */
export function createAcpServices(
  { agentHostParts, desktop, settings, userDataRoot }: ReadyServices,
  later: () => Services,
): AcpServices {
  agentHostParts.createMcpReleaseLedger = createMcpReleaseLedger;
  const toWindows = {
    openExternal: (url: string) => void quietly(() => desktop.openUrl(url)),
    onStatus: (view: ClaudeAccountConnection | CursorConnection) =>
      later().providerSelection.publish(view),
  };
  return {
    requireClaudeAccount: lazy(() =>
      createClaudeAccountSession({
        ...toWindows,
        adapter: { appFolder, resourcesFolder, applicationExecutable },
        signInFolder: join(userDataRoot, "claude-sign-in"),
        sessionsFile: join(userDataRoot, "claude-sessions.json"),
        async choice() {
          const { providerModel, providerEffort } = await settings.load();
          return { model: providerModel.claude ?? null, effort: providerEffort.claude ?? null };
        },
      }),
    ),
    requireCursorAccount: lazy(() =>
      createCursorAccountSession({
        ...toWindows,
        isolationFolder: join(userDataRoot, "cursor-isolation"),
      }),
    ),
  };
}

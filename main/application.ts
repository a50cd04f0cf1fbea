import { quietly } from "../base/quietly";
import type { Desktop } from "../desktop/desktop";
import { registerAccountRequests } from "./account/requests";
import { registerAgentRequests } from "./agent/requests";
import { registerAugmentationRequests } from "./augmentations/requests";
import { registerBrokerRequests } from "./broker/requests";
import { registerBrowserRequests } from "./browser/requests";
import { registerAboutRequests } from "./core/about-requests";
import { registerCoreRequests } from "./core/core-requests";
import { registerPlatformRequests } from "./core/platform-requests";
import { registerUnsavedRequests } from "./core/unsaved-requests";
import { openWindow, registerWindowRequests } from "./core/window";
import { registerGitRequests } from "./git/requests";
import { registerIntelRequests } from "./intel/requests";
import { registerMcpRequests } from "./mcp/requests";
import { registerMemoryRequests } from "./memory/requests";
import { registerPluginRequests } from "./plugins/requests";
import { registerProjectRequests } from "./projects/requests";
import { probeCodexExecutable } from "./providers/cli-discovery";
import { registerProviderRequests } from "./providers/requests";
import { registerSecurityRequests } from "./security/requests";
import { createServices } from "./services";
import { registerTerminalRequests } from "./terminal/requests";
import { registerUpdateRequests } from "./updates/requests";

export { answerRequest } from "./core/requests";

/** Every service and request of the main process, on a desktop that may still be starting. */
export function createApplication(desktop: Desktop) {
  const services = createServices(desktop);
  const { quit } = services;

  registerCoreRequests(services, probeCodexExecutable);
  registerWindowRequests(services);
  registerPlatformRequests(services);
  registerUnsavedRequests();
  registerProjectRequests(services);
  registerSecurityRequests(services);
  registerAccountRequests(services);
  registerAgentRequests(services);
  registerProviderRequests(services);
  registerMcpRequests(services);
  registerGitRequests(services);
  registerTerminalRequests(services);
  registerIntelRequests(services);
  registerMemoryRequests(services);
  registerBrokerRequests(services);
  registerAugmentationRequests(services);
  registerUpdateRequests(services);
  registerAboutRequests(services);
  registerBrowserRequests(services);
  registerPluginRequests(services);

  async function open() {
    await services.startAutomaticLocks();
    // The page asks for it first of all. Until the browser has started, there is time to read it.
    void quietly(services.requireAgentHost().history);
    await openWindow(services);

    // Nobody waits for what follows: the window is usable.
    void services.reconcileAppVantor();
    void quietly(services.providerSelection.primeAgentProviders);
    // The first turn would wait for it.
    void quietly(services.requireJobs().all);
    services.updateScheduler.start();
    services.teamRefresh.start();
    services.hostedSync.start();
    void quietly(services.requireMemoryToolHost().start);
    void quietly(services.requireBrowserToolHost().start);
    services.triggerSafeguardRescan();
    services.syncGrantFilesystemWatchers().catch((error) => {
      console.warn("The granted folders are not watched:", error);
    });
  }

  return { quit, open };
}

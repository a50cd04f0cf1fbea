/*
 * Assembles the update service from the feed address, the build facts and the installation that
 * fits the platform. The service is built lazily, on the first request or scheduled check, and its
 * status changes are broadcast from then on. Other services are reached through a function that is
 * called at the moment of need, not while this is being assembled.
 */
import { UPDATES_EVENT_CHANNEL } from "../../bridge/channels";
import { type Lazy, lazy } from "../../common/lazy";
import {
  applicationExecutable,
  applicationVersion,
  inheritedAppImage,
  isPackaged,
} from "../core/build-facts";
import { outsideAddress } from "../core/outside-addresses";
import type { ReadyServices, Services } from "../services";
import { appImageInstallation } from "./app-image";
import { macInstallation } from "./mac-bundle";
import type { UpdateArch, UpdatePlatform } from "./release";
import { createUpdateClientDriver } from "./update-driver";
import { createUpdateScheduler, type UpdateScheduler } from "./update-scheduler";
import { createUpdateService, type UpdateService } from "./update-service";
import { windowsInstallation } from "./windows-install";

export interface UpdateServices {
  requireUpdates: Lazy<UpdateService>;
  updateScheduler: UpdateScheduler;
}

export function createUpdateServices(
  { broadcast, desktop, userDataRoot }: ReadyServices,
  later: () => Services,
): UpdateServices {
  const requireUpdates = lazy(() => {
    const updates = createProductionUpdateService();
    // Subscribed inside the lazy function, so the listener is in place before any caller gets the
    // service.
    updates.onChange((status) => broadcast(UPDATES_EVENT_CHANNEL, status));
    return updates;
  });

  function createProductionUpdateService() {
    const website = outsideAddress("website");
    // The slash at the end matters: isInsideFeed in release.ts drops what follows the last slash,
    // so without it "stable" would be lost and files in neighbouring folders would pass.
    const feedUrl = `${website}/downloads/releases/stable/`;
    const platform = updatePlatform();
    // A table of functions, so only the installation of the current platform is created.
    const installation = {
      linux: () => appImageInstallation(inheritedAppImage, applicationExecutable),
      win32: () => windowsInstallation(applicationExecutable, userDataRoot),
      darwin: () => macInstallation(applicationExecutable),
    }[platform]();
    return createUpdateService({
      version: applicationVersion,
      packaged: isPackaged,
      feedUrl,
      loopbackFeed: website.startsWith("http:"),
      platform,
      arch: updateArch(),
      driver: createUpdateClientDriver({
        feedUrl,
        installation,
        // The last step is handed on to the quit service, which is looked up only when the driver
        // asks to quit.
        quit: (lastStep) => later().quit.ifPagesAgree(lastStep),
      }),
      canInstallInPlace: installation.detectInPlaceUpdate,
      // A turn outside of every project has no job.
      jobsRunning: async () =>
        later().requireAgentHost.existing()?.anyRunning() || later().requireJobs().hasOpen(),
      openDownloadsPage: () => desktop.openUrl(`${website}/downloads`),
      log: console.warn,
    });
  }

  return {
    requireUpdates,
    updateScheduler: createUpdateScheduler((options) => requireUpdates().check(options)),
  };
}

/**
 * Whatever is neither Windows nor Linux is treated as macOS.
 */
function updatePlatform(): UpdatePlatform {
  const { platform } = process;
  return platform === "win32" || platform === "linux" ? platform : "darwin";
}

function updateArch(): UpdateArch {
  return process.arch === "x64" ? "x64" : "arm64";
}

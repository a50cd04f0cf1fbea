import { join } from "node:path";
import { type Lazy, lazy } from "../../common/lazy";
import { appFolder } from "../core/build-facts";
import type { ReadyServices } from "../services";
import { createPluginManager, type PluginManager } from "./plugin-manager";

/** What plug-ins are measured against. It only rises when they can do more, unlike Vantor's own. */
const PLUGIN_HOST_VERSION = "0.5.5";

export interface PluginServices {
  requirePlugins: Lazy<PluginManager>;
}

export function createPluginServices({ userDataRoot }: ReadyServices): PluginServices {
  return {
    requirePlugins: lazy(() =>
      createPluginManager({
        userDataRoot,
        hostVersion: PLUGIN_HOST_VERSION,
        bundledRoot: join(appFolder, "plugins"),
      }),
    ),
  };
}

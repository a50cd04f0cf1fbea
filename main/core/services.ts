import { type Lazy, lazy } from "../../base/lazy";
import type { ChannelName, Pushed } from "../../bridge/contract";
import type { Desktop } from "../../desktop/desktop";
import { type AppearanceSession, createAppearanceSession } from "./appearance";
import { userDataRoot } from "./build-facts";
import { createSettings, type Settings } from "./settings";

export interface CoreServices {
  desktop: Desktop;
  userDataRoot: string;
  settings: Settings;
  requireAppearance: Lazy<AppearanceSession>;
  /** One event to every open window. */
  broadcast<C extends ChannelName>(channel: C, payload: Pushed<C>): void;
}

export function createCoreServices(desktop: Desktop): CoreServices {
  const root = userDataRoot();
  const settings = createSettings(root);
  return {
    desktop,
    userDataRoot: root,
    settings,
    requireAppearance: lazy(() => createAppearanceSession(root, settings)),
    broadcast(channel, payload) {
      for (const window of desktop.windows()) window.send(channel, payload);
    },
  };
}

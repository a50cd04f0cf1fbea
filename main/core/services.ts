/*
 * Assembles the core services around one desktop. The appearance session gets the same data root
 * and the same settings object that callers get, so both work on one store. It is handed over as a
 * factory, while settings and tool slots are made at once.
 */
import type { ChannelName, Pushed } from "../../bridge/contract";
import { type Lazy, lazy } from "../../common/lazy";
import type { Desktop } from "../../desktop/desktop";
import { type AppearanceSession, createAppearanceSession } from "./appearance";
import { userDataRoot } from "./build-facts";
import { createSettings, type Settings } from "./settings";
import { createToolSlots, type ToolSlots } from "./tool-slots";

export interface CoreServices {
  desktop: Desktop;
  userDataRoot: string;
  settings: Settings;
  requireAppearance: Lazy<AppearanceSession>;
  toolSlots: ToolSlots;
  /** One event to every open window. Settles when their pages have taken it. */
  broadcast<C extends ChannelName>(channel: C, payload: Pushed<C>): Promise<void>;
}

export function createCoreServices(desktop: Desktop): CoreServices {
  const root = userDataRoot();
  const settings = createSettings(root);
  return {
    desktop,
    userDataRoot: root,
    settings,
    requireAppearance: lazy(() => createAppearanceSession(root, settings)),
    toolSlots: createToolSlots(),
    async broadcast(channel, payload) {
      // The windows are listed when the call is made. A send that rejects makes the broadcast
      // reject, but doesn't stop the others.
      await Promise.all(desktop.windows().map((window) => window.send(channel, payload)));
    },
  };
}

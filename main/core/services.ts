import type { ChannelName, Pushed } from "../../bridge/contract";
import type { Desktop } from "../../desktop/desktop";
import { userDataRoot } from "./build-facts";

export interface CoreServices {
  desktop: Desktop;
  userDataRoot: string;
  /** One event to every open window. */
  broadcast<C extends ChannelName>(channel: C, payload: Pushed<C>): void;
}

export function createCoreServices(desktop: Desktop): CoreServices {
  return {
    desktop,
    userDataRoot: userDataRoot(),
    broadcast(channel, payload) {
      for (const window of desktop.windows()) window.send(channel, payload);
    },
  };
}

import { ABOUT_OPEN_CHANNEL } from "../../bridge/channels";
import type { Services } from "../services";
import { outsideAddress } from "./outside-addresses";
import { handle, passOn } from "./requests";

const PAGES = new Map<unknown, string>([
  ["site", "/"],
  ["license", "/license"],
  ["privacy", "/privacy"],
  ["notices", "/notices"],
]);

/** Pages of Vantor's website, which the window knows by short names only. */
export function registerAboutRequests({ desktop }: Services): void {
  handle(ABOUT_OPEN_CHANNEL, passOn, async (link) => {
    const page = PAGES.get(link);
    if (page) await desktop.openUrl(outsideAddress("website") + page);
  });
}

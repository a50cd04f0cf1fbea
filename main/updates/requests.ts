/*
 * Connects the update channels to the update service, with one shared payload check for all of
 * them. The service is fetched inside each handler, so registering the channels doesn't yet create
 * it.
 */
import {
  UPDATES_CHECK_CHANNEL,
  UPDATES_DOWNLOAD_CHANNEL,
  UPDATES_INSTALL_CHANNEL,
  UPDATES_OPEN_DOWNLOADS_CHANNEL,
  UPDATES_STATUS_CHANNEL,
} from "../../bridge/channels";
import { handle, noPayload } from "../core/requests";
import type { Services } from "../services";

const nothing = noPayload("Rejected update request");

export function registerUpdateRequests({ requireUpdates }: Services): void {
  handle(UPDATES_STATUS_CHANNEL, nothing, () => requireUpdates().status());
  // Only this path sets manual here; the scheduler hands its own options to the same check.
  handle(UPDATES_CHECK_CHANNEL, nothing, () => requireUpdates().check({ manual: true }));
  handle(UPDATES_DOWNLOAD_CHANNEL, nothing, () => requireUpdates().download());
  handle(UPDATES_INSTALL_CHANNEL, nothing, () => requireUpdates().install());
  handle(UPDATES_OPEN_DOWNLOADS_CHANNEL, nothing, () => requireUpdates().openDownloads());
}

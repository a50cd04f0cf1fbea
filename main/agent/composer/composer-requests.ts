import * as channels from "../../../bridge/channels";
import { handle, ignored, passOn } from "../../core/requests";
import type { Services } from "../../services";
import { attachmentPaths } from "./composer-session";

/** The composer answers what it can't make sense of with nothing, so it looks at payloads itself. */
export function registerComposerRequests({ requireComposer: composer }: Services): void {
  handle(channels.COMPOSER_LIST_CHANNEL, ignored, () => composer().list());
  handle(channels.COMPOSER_PICK_CHANNEL, ignored, () => composer().pick());
  // A page that could name other files would read the whole disk through its agents.
  handle(channels.COMPOSER_DROP_CHANNEL, attachmentPaths, (paths, { window }) =>
    composer().drop({ paths: paths.filter((path) => window?.wasDropped(path)) }),
  );
  handle(channels.COMPOSER_PASTE_CHANNEL, ignored, () => composer().pasteImage());
  handle(channels.COMPOSER_REMOVE_CHANNEL, passOn, (payload) => composer().remove(payload));
  handle(channels.COMPOSER_COMPLETE_CHANNEL, passOn, (payload) => composer().complete(payload));
  handle(channels.COMPOSER_AVAILABLE_CHANNEL, passOn, (payload) =>
    composer().availability(payload),
  );
  handle(channels.COMPOSER_THUMBNAIL_CHANNEL, passOn, (payload) => composer().thumbnails(payload));
}

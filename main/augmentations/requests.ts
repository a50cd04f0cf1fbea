/*
 * Answers four request channels by calling the augmentation session. Each handler fetches the
 * session when its own request arrives, so registering the channels asks for none, and then
 * returns what the session's method gives.
 */
import {
  AUGMENTATION_DOCS_CHANNEL,
  AUGMENTATION_SAVE_CHANNEL,
  AUGMENTATION_STATUS_CHANNEL,
  AUGMENTATION_TEST_CHANNEL,
} from "../../bridge/channels";
import { handle, ignored, passOn } from "../core/requests";
import type { Services } from "../services";

export function registerAugmentationRequests({ requireAugmentation }: Services): void {
  handle(AUGMENTATION_STATUS_CHANNEL, ignored, () => requireAugmentation().view());
  handle(AUGMENTATION_SAVE_CHANNEL, passOn, (patch) => requireAugmentation().save(patch));
  handle(AUGMENTATION_TEST_CHANNEL, passOn, (request) => requireAugmentation().test(request));
  handle(AUGMENTATION_DOCS_CHANNEL, ignored, () => requireAugmentation().openDocs());
}

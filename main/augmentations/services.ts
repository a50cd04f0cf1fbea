/*
 * Prepares the augmentation session without building it, and hands it the text of accepted turns.
 */
import { type Lazy, lazy } from "../../common/lazy";
import { outsideAddress } from "../core/outside-addresses";
import type { ReadyServices, Services } from "../services";
import { type AugmentationSession, createAugmentationSession } from "./augmentation";

export interface AugmentationServices {
  requireAugmentation: Lazy<AugmentationSession>;
}

export function createAugmentationServices(
  { agentHostParts, desktop, userDataRoot }: ReadyServices,
  later: () => Services,
): AugmentationServices {
  // `later()` is called inside the factory, so the full services are asked for when the session is
  // built.
  const requireAugmentation = lazy(() =>
    createAugmentationSession({
      userDataRoot,
      keyring: later().requireKeyring,
      address: outsideAddress("typesafe"),
      openExternal: desktop.openUrl,
    }),
  );
  // Fetched for each text, not while wiring.
  agentHostParts.onTurnAccepted = (text) => requireAugmentation().observe(text);
  return { requireAugmentation };
}

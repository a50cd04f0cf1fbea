/*
 * Types the channels that read, save and test the augmentation settings; save and test share one
 * answer type, while docs answers nothing.
 */
import type {
  JevResult,
  JevSavePatch,
  JevSettingsView,
  JevTestRequest,
} from "../../common/augmentation";

export interface AugmentationRequests {
  "vantor:augmentation:status": () => JevSettingsView;
  "vantor:augmentation:save": (patch: JevSavePatch) => JevResult;
  /** Saves what is tested first. */
  "vantor:augmentation:test": (request: JevTestRequest) => JevResult;
  "vantor:augmentation:docs": () => void;
}

/*
 * Connects the channels for settings, appearance and the status strip with the services that
 * answer them. A settings patch is checked, applied as one task of the global queue, and answered
 * once the providers have followed it. Appearance requests don't enter that queue here, since the
 * session enters it by itself to copy the theme.
 */
import {
  APPEARANCE_GET_CHANNEL,
  APPEARANCE_PATCH_CHANNEL,
  APPEARANCE_RESET_CHANNEL,
  SETTINGS_GET_CHANNEL,
  SETTINGS_PATCH_CHANNEL,
  STATUS_STRIP_CHANNEL,
} from "../../bridge/channels";
import type { SettingsPatch, StoredSettings } from "../../common/settings";
import type { Services } from "../services";
import { enqueue } from "./global-queue";
import { handle, ignored, passOn } from "./requests";
import { parseSettingsPatch } from "./settings-change";
import { buildStatusStripSnapshot } from "./status-strip";

export function registerCoreRequests(
  services: Services,
  isWorkingCodex: (file: string) => Promise<boolean>,
): void {
  const { idleLock, providerSelection, requireAppearance, settings } = services;

  async function changeSettings(patch: SettingsPatch) {
    // Loaded within the queued task, so the comparisons below see the result of the patch before
    // this one.
    const current = await settings.load();
    const { codexPath } = patch;
    // A new path must prove itself before anything is saved. An empty path or the one already
    // saved skips the trial.
    if (codexPath && codexPath !== current.codexPath && !(await isWorkingCodex(codexPath))) {
      throw new Error("Rejected settings patch");
    }
    const changed = await settings.change(withoutStaleEffort(current, patch));
    if (patch.keyringIdleLockMinutes !== undefined) {
      idleLock.setMinutes(changed.keyringIdleLockMinutes);
    }
    // The promise is wrapped in an object on purpose: returned by itself, it would be awaited by
    // this async function, and the queue would be held until the providers had answered.
    return { changed, providersFollow: providerSelection.followSettings(patch, changed) };
  }

  handle(SETTINGS_GET_CHANNEL, ignored, settings.load);
  handle(SETTINGS_PATCH_CHANNEL, parseSettingsPatch, async (patch) => {
    const change = await enqueue(SETTINGS_PATCH_CHANNEL, () => changeSettings(patch));
    // Outside the queue: a provider may take a minute to answer.
    await change.providersFollow;
    return change.changed;
  });

  handle(APPEARANCE_GET_CHANNEL, ignored, () => requireAppearance().get());
  handle(APPEARANCE_PATCH_CHANNEL, passOn, (payload) => requireAppearance().patch(payload));
  handle(APPEARANCE_RESET_CHANNEL, ignored, () => requireAppearance().reset());

  handle(STATUS_STRIP_CHANNEL, ignored, () =>
    buildStatusStripSnapshot(services, services.statusStripSources),
  );
}

const CHATGPT = "openai-chatgpt";

/** Each ChatGPT model has efforts of its own: a choice made for another model is dropped. */
function withoutStaleEffort(current: StoredSettings, patch: SettingsPatch): SettingsPatch {
  const chosen = patch.providerModel?.[CHATGPT];
  // A stored model that is missing counts as null, so choosing null then is no change. With "a"
  // stored, "b" is another model and "a" is not.
  const isOtherModel = chosen !== undefined && chosen !== (current.providerModel[CHATGPT] ?? null);
  // A patch that brings efforts of its own is passed on untouched, even with another model.
  if (!isOtherModel || patch.providerEffort) return patch;
  return { ...patch, providerEffort: { [CHATGPT]: null } };
}

import {
  JEV_MODELS,
  JEV_MODES,
  JEV_STATUSES,
  type JevMode,
  type JevModel,
  type JevSavePatch,
  type JevSettings,
  type JevTestRequest,
  secretNameOf,
} from "../../common/augmentation";
import { isBoolean, isOneOf, isPlainObject, isString } from "../../common/checks";

export const DEFAULT_CONFIG: JevSettings = {
  enabled: false,
  credentialRef: "typesafe-jev",
  model: "jev-latest",
  mode: "observe",
  status: "not_configured",
  detail: "",
};

/** What the file holds; whatever is strange in it stands for the usual. */
export function parseStoredJev(value: unknown): JevSettings {
  const stored = isPlainObject(value) ? value.jev : undefined;
  if (!isPlainObject(stored)) return DEFAULT_CONFIG;
  const { enabled, credential_ref, model, mode, status, detail } = stored;
  return settled({
    enabled: enabled === true,
    credentialRef: isString(credential_ref)
      ? secretNameOf(credential_ref)
      : DEFAULT_CONFIG.credentialRef,
    model: knownModel(model),
    mode: knownMode(mode),
    status: isOneOf(status, JEV_STATUSES) ? status : "not_configured",
    detail: isString(detail) ? detail : "",
  });
}

export function storedJev(config: JevSettings): unknown {
  const { enabled, credentialRef, model, mode, status, detail } = config;
  return { jev: { enabled, credential_ref: credentialRef, model, mode, status, detail } };
}

/** Status and switch follow from whether there is a credential. */
function settled(config: JevSettings): JevSettings {
  if (config.credentialRef === "") {
    return { ...config, enabled: false, status: "not_configured", detail: "" };
  }
  return config.status === "not_configured" ? { ...config, status: "configured" } : config;
}

export function applyJevSave(config: JevSettings, patch: JevSavePatch): JevSettings {
  const { enabled = config.enabled, model = config.model, mode = config.mode } = patch;
  const credentialRef = secretNameOf(patch.credentialRef ?? config.credentialRef);
  const isOther = credentialRef !== config.credentialRef;
  return settled({
    ...config,
    enabled,
    credentialRef,
    model: knownModel(model),
    mode: knownMode(mode),
    ...(isOther && { status: "configured", detail: "" }),
  });
}

const knownModel = (model: unknown): JevModel =>
  isOneOf(model, JEV_MODELS) ? model : "jev-latest";
const knownMode = (mode: unknown): JevMode => (isOneOf(mode, JEV_MODES) ? mode : "observe");

/** Nothing for a payload that is none. Other keys don't matter. */
export function parseJevSavePayload(payload: unknown): JevSavePatch | undefined {
  if (!isPlainObject(payload)) return undefined;
  const { enabled, credentialRef, model, mode } = payload;
  const isValid =
    (enabled === undefined || isBoolean(enabled)) &&
    [credentialRef, model, mode].every((text) => text === undefined || isString(text));
  return isValid ? (payload as JevSavePatch) : undefined;
}

export function parseJevTestPayload(payload: unknown): JevTestRequest | undefined {
  const { credentialRef, model, mode } = parseJevSavePayload(payload) ?? {};
  const isWhole = credentialRef !== undefined && model !== undefined && mode !== undefined;
  return isWhole ? { credentialRef, model, mode } : undefined;
}

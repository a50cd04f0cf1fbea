/*
 * Checks settings changes field by field and returns typed values, or throws one and the same
 * error for every refusal. A table maps each field name to its parser, and small functions build
 * those parsers out of checks. Patches of the page enter through `parseSettingsPatch`, which adds
 * refusals of its own. Loading the settings file uses `parseChange` directly, so the limits here
 * bind the file as well.
 */
import { isAbsolute } from "node:path";
import { hasExactKeys, isOneOf, isPlainObject } from "../../common/checks";
import { isEffortId, isModelKey, isProviderKey } from "../../common/model-ids";
import {
  IDLE_LOCK_MINUTE_OPTIONS,
  POLICY_DECISIONS,
  PROVIDER_IDS,
  type SettingsPatch,
  themes,
  type WindowBounds,
} from "../../common/settings";
import { defaultShell, type ShellLayout } from "../../common/shell-layout";

/**
 * The limits have to stand above `FIELDS`, whose initializer reads them as soon as the module
 * loads.
 */
export const MAX_PROVIDERS = 8;
export const MAX_MODELS = 100;
const MAX_PATH_LENGTH = 1024;

/** The memory switch belongs to the memory settings: no patch of the page may carry it. */
export type SettingsChange = SettingsPatch & { memoryAgentContext?: boolean };

export function parseSettingsPatch(payload: unknown): SettingsPatch {
  if (!isPlainObject(payload) || Object.keys(payload).length === 0) throw rejected();
  if (Object.hasOwn(payload, "memoryAgentContext")) throw rejected();
  return parseChange(payload);
}

/** Throws "Rejected settings patch" for anything but known fields with sound values. */
export function parseChange(value: Record<string, unknown>): SettingsChange {
  const fields = Object.entries(value).map(([key, field]) => {
    // Inherited names must not count: `toString` would otherwise be found in the table and called
    // as a parser.
    if (!Object.hasOwn(FIELDS, key)) throw rejected();
    return [key, FIELDS[key as keyof typeof FIELDS](field)];
  });
  return Object.fromEntries(fields);
}

/**
 * The `-?` demands a parser for every field, so a new setting doesn't compile until it has one
 * here.
 */
const FIELDS: { [Key in keyof SettingsChange]-?: (value: unknown) => SettingsChange[Key] } = {
  theme: oneOf(themes),
  window: orNull(parseWindowBounds),
  shell: parseShellPatch,
  defaultProvider: orNull(oneOf(PROVIDER_IDS)),
  codexPath: parseExecutablePath,
  cursorPath: parseExecutablePath,
  claudePath: parseExecutablePath,
  modelEnabled: mapOf(MAX_PROVIDERS, isProviderKey, mapOf(MAX_MODELS, isModelKey, parseFlag)),
  providerModel: mapOf(MAX_PROVIDERS, isProviderKey, orNull(textOf(isModelKey))),
  providerEffort: mapOf(MAX_PROVIDERS, isProviderKey, orNull(textOf(isEffortId))),
  wordWrap: parseFlag,
  showWhitespace: parseFlag,
  showMinimap: parseFlag,
  memoryAgentContext: parseFlag,
  subagentPolicy: oneOf(POLICY_DECISIONS),
  keyringIdleLockMinutes: oneOf(IDLE_LOCK_MINUTE_OPTIONS),
};

function oneOf<T>(allowed: readonly T[]) {
  return (value: unknown): T => {
    if (isOneOf(value, allowed)) return value;
    throw rejected();
  };
}

function orNull<T>(parse: (value: unknown) => T) {
  return (value: unknown): T | null => (value === null ? null : parse(value));
}

function textOf(isAllowed: (value: unknown) => value is string) {
  return (value: unknown): string => {
    if (isAllowed(value)) return value;
    throw rejected();
  };
}

/**
 * Limits are inclusive and hold for each level. Nested as in `modelEnabled`, that allows 8
 * providers with 100 models each, and the 101st model fails the whole patch.
 */
function mapOf<T>(maxKeys: number, isKey: (key: string) => boolean, parse: (value: unknown) => T) {
  return (value: unknown): Record<string, T> => {
    if (!isPlainObject(value)) throw rejected();
    const keys = Object.keys(value);
    if (keys.length > maxKeys || !keys.every(isKey)) throw rejected();
    return Object.fromEntries(keys.map((key) => [key, parse(value[key])]));
  };
}

function parseFlag(value: unknown): boolean {
  if (typeof value === "boolean") return value;
  throw rejected();
}

function parseWindowBounds(value: unknown): WindowBounds {
  if (hasExactKeys(value, ["width", "height", "x", "y"])) {
    const { width, height, x, y } = value;
    // `Number.isFinite` converts nothing, so the text "1" is refused along with NaN and the
    // infinities. Negative positions pass.
    if ([width, height, x, y].every(Number.isFinite))
      return { width, height, x, y } as WindowBounds;
  }
  throw rejected();
}

/** The values are clamped later, laid over the current layout. */
function parseShellPatch(value: unknown): Partial<ShellLayout> {
  // Only the names are checked. A value such as "wide" gets through and is left to `clampShell`.
  if (isPlainObject(value) && Object.keys(value).every((key) => Object.hasOwn(defaultShell, key))) {
    return value;
  }
  throw rejected();
}

function parseExecutablePath(value: unknown): string | null {
  // An empty text clears the path just as null does, so null is the one stored form of "no path".
  if (value === null || value === "") return null;
  const isPath =
    typeof value === "string" &&
    isAbsolute(value) &&
    value.length <= MAX_PATH_LENGTH &&
    !/[\0\r\n]/.test(value);
  if (isPath) return value;
  throw rejected();
}

/**
 * Returns the error instead of throwing it, so that the `throw` at each caller shows TypeScript
 * where the function ends.
 */
function rejected() {
  return new Error("Rejected settings patch");
}

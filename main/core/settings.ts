/*
 * Keeps the settings in one JSON file and guards both directions. On load, the names of the file
 * are translated, a few fields are mended, and the result passes the same parser as a change
 * before it is laid over the defaults. A change goes through the store's `update`, which supplies
 * the current settings. Both paths end in `withChange`, so limits and clamping hold for what is
 * read and for what is saved.
 */
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { isOneOf, isPlainObject } from "../../common/checks";
import {
  DEFAULT_IDLE_LOCK_MINUTES,
  IDLE_LOCK_MINUTE_OPTIONS,
  POLICY_DECISIONS,
  type StoredSettings,
} from "../../common/settings";
import { clampShell, defaultShell } from "../../common/shell-layout";
import { MAX_MODELS, MAX_PROVIDERS, parseChange, type SettingsChange } from "./settings-change";

export const defaultSettings: StoredSettings = {
  theme: "system",
  window: null,
  shell: defaultShell,
  defaultProvider: null,
  codexPath: null,
  cursorPath: null,
  claudePath: null,
  modelEnabled: {},
  providerModel: {},
  providerEffort: {},
  wordWrap: false,
  showWhitespace: false,
  showMinimap: false,
  memoryAgentContext: false,
  subagentPolicy: "allow",
  keyringIdleLockMinutes: DEFAULT_IDLE_LOCK_MINUTES,
};

export interface Settings {
  load(): Promise<StoredSettings>;
  /** Call it within the global queue, which puts it in order with what depends on the settings. */
  change(change: SettingsChange): Promise<StoredSettings>;
}

export function createSettings(userDataRoot: string): Settings {
  const path = join(userDataRoot, "settings.json");
  const store = createJsonStore<StoredSettings>({
    path,
    parse: parseStoredSettings,
    // The same object is handed out each time, so settings must not be modified in place.
    // `withChange` builds new objects instead.
    empty: () => defaultSettings,
    serialize: toFile,
    indent: 2,
  });
  return {
    async load() {
      try {
        return await store.load();
      } catch (error) {
        // The window shows it: the user has to know which file it is about.
        throw new Error(`${path} can't be read: ${(error as Error).message}`, { cause: error });
      }
    },
    change: (change) => store.update((current) => withChange(current, change)),
  };
}

function toFile(settings: StoredSettings) {
  // Three settings have other names in the file. A rename here needs the same one in
  // `parseStoredSettings`, or a file just saved is refused at the next load.
  const { memoryAgentContext, subagentPolicy, keyringIdleLockMinutes, ...sameNames } = settings;
  return {
    ...sameNames,
    memory_agent_context: memoryAgentContext,
    subagent_policy: subagentPolicy,
    keyring_idle_lock_minutes: keyringIdleLockMinutes,
  };
}

/**
 * Taken from the serializer, so that a key which can be saved is also one that loading knows. It
 * needs `defaultSettings` above it, with every setting present, even those that are null.
 */
const FILE_KEYS = Object.keys(toFile(defaultSettings));

/** Throws when the file is not one of ours. A few fields are mended instead. */
function parseStoredSettings(stored: unknown): StoredSettings {
  // One unknown key fails the whole file. If it were skipped instead, the next save would lose it.
  const isOurs =
    isPlainObject(stored) &&
    ["theme", "window"].every((key) => Object.hasOwn(stored, key)) &&
    Object.keys(stored).every((key) => FILE_KEYS.includes(key));
  if (!isOurs) throw new Error("Not a settings file");

  const { memory_agent_context, subagent_policy, keyring_idle_lock_minutes, ...sameNames } = stored;
  // What isn't mended here is judged strictly: a single relative program path fails the file. The
  // memory switch is filled in only when absent, and a wrong type is still refused.
  const change = parseChange({
    ...sameNames,
    shell: clampShell(stored.shell),
    memoryAgentContext: memory_agent_context === undefined ? false : memory_agent_context,
    subagentPolicy: mendedPolicy(subagent_policy),
    keyringIdleLockMinutes: isOneOf(keyring_idle_lock_minutes, IDLE_LOCK_MINUTE_OPTIONS)
      ? keyring_idle_lock_minutes
      : DEFAULT_IDLE_LOCK_MINUTES,
  });
  // This step also turns null choices into absent ones, so `{ claude: null }` loads as an empty
  // map.
  return withChange(defaultSettings, change);
}

/** A rule that can't be read was meant to restrict something: ask rather than allow. */
function mendedPolicy(stored: unknown) {
  if (stored === undefined) return defaultSettings.subagentPolicy;
  return isOneOf(stored, POLICY_DECISIONS) ? stored : "ask";
}

function withChange(current: StoredSettings, change: SettingsChange): StoredSettings {
  // The fields named here merge with what is stored. Whatever lands in `replaced` takes the place
  // of the old value.
  const { shell, modelEnabled = {}, providerModel, providerEffort, ...replaced } = change;
  const flags = Object.entries(modelEnabled).map(([provider, models]) => {
    // For a provider called `constructor`, plain indexing would find the inherited function
    // instead of nothing.
    const known = Object.hasOwn(current.modelEnabled, provider)
      ? current.modelEnabled[provider]
      : {};
    return [provider, merged(MAX_MODELS, { ...known }, models)];
  });
  return {
    ...current,
    ...replaced,
    shell: shell ? clampShell({ ...current.shell, ...shell }) : current.shell,
    modelEnabled: merged(MAX_PROVIDERS, current.modelEnabled, Object.fromEntries(flags)),
    providerModel: mergedChoices(current.providerModel, providerModel),
    providerEffort: mergedChoices(current.providerEffort, providerEffort),
  };
}

/** Null takes a choice away. */
function mergedChoices(
  current: Record<string, string>,
  changes: Record<string, string | null> = {},
): Record<string, string> {
  // A provider that the change doesn't name gives undefined here, not null, and so keeps its
  // choice.
  const remaining = Object.entries(current).filter(([provider]) => changes[provider] !== null);
  const chosen = Object.entries(changes).filter(
    (choice): choice is [string, string] => choice[1] !== null,
  );
  return merged(MAX_PROVIDERS, Object.fromEntries(remaining), Object.fromEntries(chosen));
}

/**
 * A map that grew beyond its limit would be refused when the file is next read. The oldest entries
 * that the change doesn't name make room.
 */
function merged<T>(limit: number, current: Record<string, T>, changes: Record<string, T>) {
  // An existing key keeps its place in the spread, so the oldest is the one first added, not the
  // one least recently changed.
  const result = { ...current, ...changes };
  const unnamed = Object.keys(current).filter((key) => !Object.hasOwn(changes, key));
  // With 100 stored models and one new one, the surplus is 1 and the first unnamed key goes. There
  // are enough unnamed keys as long as the change itself is within the limit, which parsing
  // ensures.
  const surplus = Math.max(0, Object.keys(result).length - limit);
  for (const key of unnamed.slice(0, surplus)) delete result[key];
  return result;
}

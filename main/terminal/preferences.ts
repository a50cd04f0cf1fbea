/*
 * Keeps terminal preferences in a JSON store and checks what comes from its file or from a
 * request. Both go through the same validator, but a file keeps its good values and gets defaults
 * for the rest, whereas one bad key refuses a whole request. Saving merges a patch without
 * checking it, so it has to be parsed first.
 */
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { isBoolean, isOneOf, isPlainObject } from "../../common/checks";
import {
  defaultTerminalPreferences,
  TERMINAL_CHOICES,
  TERMINAL_RANGES,
  type TerminalPreferences,
} from "../../common/terminal-preferences";

export type TerminalPreferencesStore = ReturnType<typeof createTerminalPreferences>;

/** The look of every terminal and the prompts of new ones, kept in `terminal-preferences.json`. */
export function createTerminalPreferences(
  userDataRoot: string,
  platform: NodeJS.Platform = process.platform,
) {
  const defaults = defaultTerminalPreferences(platform);
  const store = createJsonStore<TerminalPreferences>({
    path: join(userDataRoot, "terminal-preferences.json"),
    parse(value) {
      if (!isPlainObject(value)) throw new Error("No preferences");
      return { ...defaults, ...validPreferences(value) };
    },
    // The same object is handed out each time, so it must not be changed in place; save spreads it
    // into a new one.
    empty: () => defaults,
    indent: 2,
  });
  return {
    load: store.load,
    save: (patch: Partial<TerminalPreferences>) =>
      store.update((current) => ({ ...current, ...patch })),
  };
}

/** At least one preference, and each with a value that it may have. */
export function parsePreferencesPatch(payload: unknown): Partial<TerminalPreferences> {
  const patch = isPlainObject(payload) ? validPreferences(payload) : {};
  const count = Object.keys(patch).length;
  // The validator drops bad and unknown keys, so a smaller count shows that something was wrong.
  // Null stops at the first condition, before Object.keys could throw on it.
  if (count === 0 || count !== Object.keys(payload as object).length) {
    throw new Error("Rejected terminal request");
  }
  return patch;
}

/** Numbers outside their range are brought into it; what else is wrong is left out. */
function validPreferences(value: Record<string, unknown>): Partial<TerminalPreferences> {
  const valid = Object.keys(defaultTerminalPreferences()).flatMap((key) => {
    const preference = validPreference(key, value[key]);
    return preference === undefined ? [] : [[key, preference]];
  });
  return Object.fromEntries(valid);
}

function validPreference(key: string, value: unknown) {
  if (hasKey(TERMINAL_CHOICES, key)) {
    return isOneOf<unknown>(value, TERMINAL_CHOICES[key]) ? value : undefined;
  }
  if (hasKey(TERMINAL_RANGES, key)) {
    const { min, max } = TERMINAL_RANGES[key];
    return Number.isInteger(value) ? Math.min(max, Math.max(min, value as number)) : undefined;
  }
  // Whatever is in neither table counts as a boolean, so a preference of another kind needs a case
  // of its own.
  return isBoolean(value) ? value : undefined;
}

const hasKey = <T extends object>(table: T, key: PropertyKey): key is keyof T =>
  Object.hasOwn(table, key);

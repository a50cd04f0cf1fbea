/*
 * Keeps the appearance in `theme-preferences.json` and, once read, in `known`, from which later
 * calls are answered. `get`, `patch` and `reset` run one at a time in a queue of the session's
 * own, so a patch builds on the result of the one before it. Copying the theme also waits for a
 * turn in the global queue. A task of that queue must therefore not wait for the session: the two
 * could wait for each other forever.
 */
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { createSerialQueue } from "../../base/serial-queue";
import { isOneOf, isPlainObject } from "../../common/checks";
import { type Appearance, type ThemeChoice, themes } from "../../common/settings";
import { enqueue } from "./global-queue";
import type { Settings } from "./settings";

const MAX_TEXT_LENGTH = 80;

export interface AppearanceSession {
  get(): Promise<Appearance>;
  /** Fields of the wrong kind return to the theme's own value; an unknown theme is ignored. */
  patch(payload: unknown): Promise<Appearance>;
  /** Everything but the theme itself. */
  reset(): Promise<Appearance>;
}

/** Colours, fonts and sizes. The theme is copied into the settings, where everybody reads it. */
export function createAppearanceSession(
  userDataRoot: string,
  settings: Settings,
): AppearanceSession {
  const inTurn = createSerialQueue();
  const store = createJsonStore<Record<string, unknown>>({
    path: join(userDataRoot, "theme-preferences.json"),
    parse: parseObject,
    empty: () => ({}),
    indent: 2,
  });
  let known: Appearance | undefined;

  // The first call lays the stored fields over the defaults, so a file without a theme takes the
  // one of the settings. Later calls don't read the file again.
  async function current(): Promise<Appearance> {
    if (known) return known;
    const stored = await store.load();
    const { theme } = await settings.load();
    known = withFields(defaultAppearance(theme), stored);
    await copyTheme(known.baseTheme);
    return known;
  }

  async function save(next: Appearance): Promise<Appearance> {
    // The file comes first: if writing fails, `known` still holds the former appearance. The new
    // content replaces the old entirely, so keys that `withFields` doesn't know disappear with the
    // first save.
    await store.update(() => ({ ...next }));
    known = next;
    await copyTheme(next.baseTheme);
    return next;
  }

  function copyTheme(theme: ThemeChoice) {
    return enqueue("theme", async () => {
      // Comparing and changing are one task of the global queue, so no other queued change comes
      // between them. An equal theme causes no write.
      if ((await settings.load()).theme !== theme) await settings.change({ theme });
    });
  }

  return {
    get: () => inTurn(current),
    patch: (payload) =>
      inTurn(async () => {
        // Calls `current` and not `get`, which would queue behind this very task and never get its
        // turn.
        const before = await current();
        return isPlainObject(payload) ? save(withFields(before, payload)) : before;
      }),
    reset: () => inTurn(async () => save(defaultAppearance((await current()).baseTheme))),
  };
}

/**
 * Valid JSON such as `3` is refused here too, and the store then treats the file as damaged.
 */
function parseObject(value: unknown) {
  if (isPlainObject(value)) return value;
  throw new Error("Not an appearance file");
}

function defaultAppearance(baseTheme: ThemeChoice): Appearance {
  return {
    baseTheme,
    accentPrimary: null,
    accentSecondary: null,
    uiFont: null,
    monoFont: null,
    editorFont: null,
    baseFontSize: null,
    editorFontSize: null,
    proseLineHeight: null,
    paragraphSpacing: null,
  };
}

/** Fields that are not given stay as they are. */
function withFields(current: Appearance, given: Record<string, unknown>): Appearance {
  // Only undefined means "not given". A null is given, and returns the field to the theme's own
  // value.
  const text = (key: TextField) => (given[key] === undefined ? current[key] : readText(given[key]));
  const size = (key: SizeField, smallest: number, largest: number) =>
    given[key] === undefined ? current[key] : readNumber(given[key], smallest, largest);
  return {
    baseTheme: isOneOf(given.baseTheme, themes) ? given.baseTheme : current.baseTheme,
    accentPrimary: text("accentPrimary"),
    accentSecondary: text("accentSecondary"),
    uiFont: text("uiFont"),
    monoFont: text("monoFont"),
    editorFont: text("editorFont"),
    baseFontSize: size("baseFontSize", 10, 24),
    editorFontSize: size("editorFontSize", 9, 28),
    proseLineHeight: size("proseLineHeight", 16, 36),
    paragraphSpacing: size("paragraphSpacing", 0, 24),
  };
}

type TextField = "accentPrimary" | "accentSecondary" | "uiFont" | "monoFont" | "editorFont";
type SizeField = "baseFontSize" | "editorFontSize" | "proseLineHeight" | "paragraphSpacing";

/**
 * Trimmed before it is measured. A text of 80 characters passes; one of 81 becomes null and is not
 * shortened.
 */
function readText(value: unknown): string | null {
  const text = typeof value === "string" ? value.trim() : "";
  return text === "" || text.length > MAX_TEXT_LENGTH ? null : text;
}

/**
 * Numbers out of range are moved to the nearest limit: 40 with limits 9 and 28 gives 28. Anything
 * else, NaN and numeric strings included, becomes null.
 */
function readNumber(value: unknown, smallest: number, largest: number): number | null {
  if (typeof value !== "number" || !Number.isFinite(value)) return null;
  return Math.min(largest, Math.max(smallest, value));
}

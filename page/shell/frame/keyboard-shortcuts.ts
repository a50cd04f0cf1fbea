import type { PlatformInfo } from "../../../common/platform";
import { shortcutKey } from "../../../common/shortcut-key";

type Keys = Pick<
  KeyboardEvent,
  "key" | "code" | "keyCode" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey"
>;

/**
 * Under Wayland the browser has no name for the key of "`" while Ctrl is held, only its place. Nor has
 * that key such a sign on a keyboard for other letters.
 */
const NAMED_BY_PLACE = /^(?:Unidentified|(?!\p{Script=Latin})\p{Letter})$/u;

const LATIN_LETTER = /^\p{Script=Latin}$/u;

/** What some keyboards say for the same key. */
const OTHER_NAMES: Partial<Record<string, string>> = { "\\": "|", "`": "Backquote" };

/** Shortcuts are written "Mod+Shift+P"; Mod is Command on macOS and Ctrl elsewhere. */
function partsOf(accelerator: string) {
  const parts = accelerator.split("+").filter(Boolean);
  return { key: parts.at(-1), withShift: parts.includes("Shift") };
}

export function formatMenuShortcut(platform: PlatformInfo["id"], accelerator: string): string {
  const { key = "", withShift } = partsOf(accelerator);
  if (platform === "darwin") return `⌘${withShift ? "⇧" : ""}${key}`;
  return `Ctrl+${withShift ? "Shift+" : ""}${key}`;
}

/** Control and Command both count as Mod, on every platform. */
export function matchMenuAccelerator(event: Keys, accelerator: string): boolean {
  const { key, withShift } = partsOf(accelerator);
  if (key === undefined || event.altKey || event.shiftKey !== withShift) return false;
  if (!event.metaKey && !event.ctrlKey) return false;
  if (event.key === OTHER_NAMES[key]) return true;
  if (key === "`" && NAMED_BY_PLACE.test(event.key)) return event.code === "Backquote";
  if (key.length > 1) return event.key === key;
  // By their place "é" and "ü" would be the W of others, and close the file.
  const pressed = LATIN_LETTER.test(event.key) ? event.key.toLowerCase() : shortcutKey(event);
  return pressed === key.toLowerCase();
}

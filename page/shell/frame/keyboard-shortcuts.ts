import type { PlatformInfo } from "../../../common/platform";

type Keys = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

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
  // Under Wayland the browser has no name for this key while Ctrl is held, only its place.
  if (key === "`" && event.key === "Unidentified") return event.code === "Backquote";
  return key.length === 1 ? event.key.toLowerCase() === key.toLowerCase() : event.key === key;
}

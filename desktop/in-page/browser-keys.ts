import { shortcutKey } from "../../common/shortcut-key";

/** What they do to text is the browser's business too. */
const EDITING_KEYS = /^(?:[acvxyz]|arrow.*|home|end|page.*|insert|backspace|delete)$/;
/** With Shift more of them mean the browser: its tools, its list of tabs, its stored data. */
const SHIFTED_EDITING_KEYS = /^(?:[vz]|arrow.*|home|end|page.*|insert|backspace)$/;
/** With the Command key they belong to macOS: hide, minimise, quit. */
const SYSTEM_KEYS = /^[hmq]$/;

/** True for keys that would act on the browser: close its window, print, show its tools. */
export function isForBrowser(event: KeyboardEvent) {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  const name = shortcutKey(event);
  if ((metaKey && SYSTEM_KEYS.test(name)) || (altKey && name === "f4")) return false;
  // Asks for the page's own menu, like the menu key.
  if (shiftKey && name === "f10") return false;
  // "BrowserBack", "BrowserRefresh" and the others of a keyboard with keys of their own for them.
  if (name.startsWith("browser")) return true;
  if (/^f\d+$/.test(name) || (shiftKey && name === "escape")) return true;
  if (altKey) return /^(arrow|home$)/.test(name);
  return (ctrlKey || metaKey) && !(shiftKey ? SHIFTED_EDITING_KEYS : EDITING_KEYS).test(name);
}

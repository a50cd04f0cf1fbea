import type { PlatformInfo } from "../../common/platform";
import { findElement } from "../shell/page-regions";

/** macOS has its menu at the top of the screen and its window buttons in the title bar. */
export function applyPlatformChrome(platform: PlatformInfo["id"]): void {
  const chrome = findElement("#title-chrome");
  const menu = findElement("#app-menu");
  const title = findElement("#mac-window-title");
  if (!chrome || !menu || !title) return;
  const isMac = platform === "darwin";
  document.documentElement.dataset.platform = platform;
  chrome.hidden = false;
  menu.hidden = isMac;
  title.hidden = !isMac;
  if (!isMac) return;
  vantor.platform.onFullscreen((isFullscreen) => {
    document.documentElement.toggleAttribute("data-native-fullscreen", isFullscreen);
  });
}

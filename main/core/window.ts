import {
  APP_NEW_WINDOW_CHANNEL,
  APP_OPEN_EXTERNAL_CHANNEL,
  APP_QUIT_CHANNEL,
  PLATFORM_CHANNEL,
} from "../../bridge/channels";
import type { PlatformInfo } from "../../common/platform";
import type { WindowBounds } from "../../common/settings";
import { parseWebAddress } from "../../common/web-address";
import { hasDisplay, isOnX11 } from "../../desktop/browser-process";
import type { DesktopWindow } from "../../desktop/desktop";
import { PAGE_URL } from "../../desktop/page-files";
import type { WorkArea } from "../../desktop/window-operations";
import type { Services } from "../services";
import { BLANK_WINDOW_QUERY_KEY, BLANK_WINDOW_QUERY_VALUE, rememberPage } from "./app-sender";
import { isPackaged } from "./build-facts";
import { enqueue } from "./global-queue";
import { handle, ignored } from "./requests";
import { boundsOnVisibleDisplay, isLargerThanAll, isTitleBarVisible } from "./window-bounds";

const DEFAULT_WIDTH = 1200;
const DEFAULT_HEIGHT = 760;
const MIN_WIDTH = 960;
const MIN_HEIGHT = 640;
const BOUNDS_DEBOUNCE_MS = 300;

export async function openWindow(services: Services, { blank = false } = {}): Promise<void> {
  const { desktop, providerSelection, userDataRoot } = services;
  if (!isPackaged) console.debug(`userData ${userDataRoot}`);
  rememberPage(PAGE_URL);
  const restored = blank ? null : await lastBounds(services);
  const window = await desktop.openWindow({
    title: "Vantor",
    width: restored?.width ?? DEFAULT_WIDTH,
    height: restored?.height ?? DEFAULT_HEIGHT,
    minWidth: MIN_WIDTH,
    minHeight: MIN_HEIGHT,
    ...(restored && { position: { x: restored.x, y: restored.y } }),
    ...(blank && { query: { [BLANK_WINDOW_QUERY_KEY]: BLANK_WINDOW_QUERY_VALUE } }),
  });
  const areas = restored ? await desktop.workAreas() : [];
  const [area] = areas;
  if (restored && area) {
    const isItsDisplayGone = isDisplayGone(restored, areas);
    if (isItsDisplayGone || !canBeMoved(restored, areas)) {
      const size = isItsDisplayGone ? { width: DEFAULT_WIDTH, height: DEFAULT_HEIGHT } : restored;
      await window
        .moveInto(area, size)
        .catch((error) => console.warn("The window could not be placed:", error));
    }
  }
  keepBounds(window, services);
  providerSelection.broadcastProviderSnapshots();
}

const displaysOf = (areas: WorkArea[]) => areas.map(({ display }) => display);

function isDisplayGone(bounds: WindowBounds, areas: WorkArea[]): boolean {
  if (!boundsOnVisibleDisplay(bounds, areas)) return true;
  // A window that nobody sees may be larger than the display that the browser makes up.
  return hasDisplay() && isLargerThanAll(bounds, displaysOf(areas));
}

/** Elsewhere than on X11 the bounds hold the title bar, or the system places the window. */
const canBeMoved = (bounds: WindowBounds, areas: WorkArea[]) =>
  !isOnX11() || isTitleBarVisible(bounds, displaysOf(areas));

/** The window opens also without readable settings: it is where the user learns of the trouble. */
async function lastBounds({ settings }: Services): Promise<WindowBounds | null> {
  try {
    return (await settings.load()).window;
  } catch (error) {
    console.error((error as Error).message);
    return null;
  }
}

function keepBounds(window: DesktopWindow, { settings }: Services) {
  let unsaved: WindowBounds | undefined;
  let timer: NodeJS.Timeout | undefined;
  const save = () => {
    clearTimeout(timer);
    const bounds = unsaved;
    unsaved = undefined;
    if (!bounds) return;
    enqueue("window bounds", () => settings.change({ window: bounds })).catch((error) =>
      console.warn("The window's place was not saved:", error),
    );
  };
  window.onBoundsChanged((bounds) => {
    unsaved = bounds;
    clearTimeout(timer);
    timer = setTimeout(save, BOUNDS_DEBOUNCE_MS);
  });
  window.onClosed(save);
}

export function registerWindowRequests(services: Services): void {
  handle(PLATFORM_CHANNEL, ignored, () => getPlatformInfo());
  handle(APP_QUIT_CHANNEL, ignored, async () => {
    await services.quit.ifPagesAgree();
  });
  handle(APP_NEW_WINDOW_CHANNEL, ignored, () => openWindow(services, { blank: true }));
  handle(APP_OPEN_EXTERNAL_CHANNEL, parseOpenExternalUrl, services.desktop.openUrl);
}

const PLATFORMS = { darwin: "macOS", linux: "Linux", win32: "Windows" } as const;
const ARCHITECTURES = ["arm64", "x64", "ia32"] as const;

function getPlatformInfo(
  platform: string = process.platform,
  arch: string = process.arch,
): PlatformInfo {
  if (!Object.hasOwn(PLATFORMS, platform)) throw new Error(`Unsupported platform: ${platform}`);
  const id = platform as PlatformInfo["id"];
  return { id, label: PLATFORMS[id], arch: ARCHITECTURES.find((each) => each === arch) ?? "other" };
}

/** A web address to open outside; "https://" is put in front of one without a scheme. */
function parseOpenExternalUrl(payload: unknown): string {
  const url = typeof payload === "string" ? parseWebAddress(payload) : undefined;
  if (url === undefined) throw new Error("Invalid external url");
  return url;
}

import type { BrowserSession } from "./browser-connection";
import type { TabSize } from "./layer-operations";

/** Keeps a tab's window as large as its place, and as sharp as the screen. */
export function createTabSize(
  browser: BrowserSession,
  session: BrowserSession,
  windowId: number,
  onChanged: () => void,
) {
  let wanted: TabSize | undefined;
  let isBusy = false;

  async function apply() {
    if (isBusy) return;
    isBusy = true;
    while (wanted) {
      const { width, height } = wanted;
      const screen = wanted;
      wanted = undefined;
      await setScreen(screen).catch(() => undefined);
      const size = { width: Math.round(width), height: Math.round(height) };
      await browser.send("Browser.setContentsSize", { windowId, ...size }).catch(() => undefined);
    }
    isBusy = false;
    onChanged();
  }

  /** All tabs share the one screen that the browser has. */
  async function setScreen({ sharpness, screenWidth, screenHeight }: TabSize) {
    const { screenInfos } = await session.send("Emulation.getScreenInfos");
    const [screen] = screenInfos;
    if (!screen) return;
    const { id: screenId, width, height, devicePixelRatio } = screen;
    if (devicePixelRatio === sharpness && width === screenWidth && height === screenHeight) return;
    await session.send("Emulation.updateScreen", {
      screenId,
      width: Math.round(screenWidth * sharpness),
      height: Math.round(screenHeight * sharpness),
      devicePixelRatio: sharpness,
    });
  }

  return {
    change(size: TabSize) {
      wanted = size;
      void apply();
    },
    /** A page that nobody sees rests. */
    minimise: (isMinimised: boolean) =>
      browser.tell("Browser.setWindowBounds", {
        windowId,
        bounds: { windowState: isMinimised ? "minimized" : "normal" },
      }),
  };
}

import type { BrowserSession } from "./browser-connection";

export interface TabSize {
  width: number;
  height: number;
  /** Dots of the screen for one of the page's. */
  sharpness: number;
}

/** Keeps a tab's window as large as its place, and as sharp as the screen. */
export function createTabSize(browser: BrowserSession, session: BrowserSession, windowId: number) {
  let wanted: TabSize | undefined;
  let isBusy = false;

  async function apply() {
    if (isBusy) return;
    isBusy = true;
    while (wanted) {
      const { width, height, sharpness } = wanted;
      wanted = undefined;
      await sharpen(sharpness).catch(() => undefined);
      const size = { width: Math.round(width), height: Math.round(height) };
      await browser.send("Browser.setContentsSize", { windowId, ...size }).catch(() => undefined);
    }
    isBusy = false;
  }

  async function sharpen(devicePixelRatio: number) {
    const { screenInfos } = await session.send("Emulation.getScreenInfos");
    const [screen] = screenInfos;
    if (!screen || screen.devicePixelRatio === devicePixelRatio) return;
    await session.send("Emulation.updateScreen", { screenId: screen.id, devicePixelRatio });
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

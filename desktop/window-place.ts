import { existsSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { createSerialQueue } from "../base/serial-queue";
import type { WindowBounds } from "../common/settings";
import type { BrowserSession } from "./browser-connection";

/** The browser tells of no move, so the bounds are looked at now and then. */
const INTERVAL_MS = 500;

/** As high as most systems draw it. A place names the page's corner: the title bar lies above it. */
export const TITLE_BAR_HEIGHT = 40;

/** How far a new window stands below and beside the one in front. */
const STEP = 32;

type Size = Pick<WindowBounds, "width" | "height">;
type Corner = Pick<WindowBounds, "x" | "y">;

/** As far up and left as a window can stand with all of its frame. */
export const firstPlaceIn = ({ x, y }: Corner): Corner => ({ x, y: y + TITLE_BAR_HEIGHT });

export const hasRoom = ({ width, height }: Size, { x, y }: Corner, area: WindowBounds) =>
  x + width <= area.x + area.width && y + height <= area.y + area.height;

/** Where a further window is seen whole on the display of the one in front. Nothing if it can't be. */
export function placeBeside(front: Corner, size: Size, areas: WindowBounds[]): Corner | undefined {
  const { x, y } = front;
  const area = areas.find(
    (each) => x >= each.x && x < each.x + each.width && y >= each.y && y < each.y + each.height,
  );
  if (!area) return undefined;
  const places = [{ x: x + STEP, y: y + STEP }, firstPlaceIn(area)];
  return places.find((place) => hasRoom(size, place, area));
}

interface WindowPlaceInput {
  browser: BrowserSession;
  targetId: string;
  minWidth: number;
  minHeight: number;
  /** A file that is there when the last window was maximised. */
  maximisedMark: string;
  /** The bounds of a maximised window are not its own, and not told. */
  onChange(bounds: WindowBounds): void;
}

interface WindowPlace {
  /** Begins to tell of changes: what went before was not the user's doing. */
  watch(): Promise<void>;
  put(place: { width: number; height: number; x?: number; y?: number }): Promise<void>;
  /** True when the last window that came to rest was. */
  wasMaximised(): boolean;
  maximise(): Promise<void>;
  bounds(): Promise<WindowBounds>;
  restoreIfMinimised(): Promise<void>;
  /** Tells of a change at once instead of when the window is at rest. */
  lookAgain(): Promise<void>;
  stop(): void;
}

/** Where one window stands on the screen. */
export function createWindowPlace(input: WindowPlaceInput): WindowPlace {
  const { browser, targetId, minWidth, minHeight, maximisedMark, onChange } = input;
  const state = { seen: "", told: "" };
  let timer: NodeJS.Timeout | undefined;

  // A look that began before the window was put elsewhere would set it back afterwards.
  const inTurn = createSerialQueue();

  const read = () => browser.send("Browser.getWindowForTarget", { targetId });
  async function set(bounds: Protocol.Browser.Bounds) {
    const { windowId } = await read();
    await browser.send("Browser.setWindowBounds", { windowId, bounds });
  }

  /** Tells of a place where the window has come to rest, or ends. */
  async function lookNow(isLast: boolean) {
    const { bounds } = await read();
    const { width = 0, height = 0, left = 0, top = 0, windowState } = bounds;
    if (timer === undefined || windowState === "minimized" || windowState === "fullscreen") return;
    const now = JSON.stringify(bounds);
    // For a moment a window that is being maximised has its new size and is none yet.
    const isAtRest = now === state.seen;
    state.seen = now;
    if (now === state.told || !(isAtRest || isLast)) return;
    state.told = now;
    await remember(windowState === "maximized");
    if (windowState === "maximized") return;
    onChange({ width, height, x: left, y: top });
    // The protocol has no smallest size. Once the user has let go, the window is set back.
    if (width < minWidth || height < minHeight) {
      await set({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    }
  }

  const look = (isLast: boolean) => inTurn(() => lookNow(isLast));

  async function remember(isMaximised: boolean) {
    const remembered = isMaximised ? writeFile(maximisedMark, "") : rm(maximisedMark);
    // There may be none to remove, and without one the next window has its ordinary size.
    await remembered.catch(() => undefined);
  }

  /** Bounds alone would only end its being maximised. The system takes a moment for it. */
  async function makeNormal() {
    for (let tries = 0; tries < 20; tries += 1) {
      const { bounds } = await read();
      if (bounds.windowState === "normal") return;
      if (tries === 0) await set({ windowState: "normal" });
      await wait(25);
    }
  }

  async function putNow({ width, height, x, y }: Parameters<WindowPlace["put"]>[0]) {
    const { bounds } = await read();
    const wanted = {
      width: Math.round(width),
      height: Math.round(height),
      ...(x !== undefined && y !== undefined && { left: Math.round(x), top: Math.round(y) }),
    };
    const isThere = Object.entries(wanted).every(
      ([side, length]) => bounds[side as keyof typeof wanted] === length,
    );
    if (isThere && bounds.windowState === "normal") return;
    await makeNormal();
    await set(wanted);
  }

  return {
    async watch() {
      const { bounds } = await read();
      state.told = JSON.stringify(bounds);
      timer = setInterval(() => void look(false).catch(() => undefined), INTERVAL_MS);
      timer.unref();
    },
    put: (place) => inTurn(() => putNow(place)),
    wasMaximised: () => existsSync(maximisedMark),
    maximise: () => set({ windowState: "maximized" }),
    async bounds() {
      const { width = 0, height = 0, left = 0, top = 0 } = (await read()).bounds;
      return { width, height, x: left, y: top };
    },
    async restoreIfMinimised() {
      const { bounds } = await read();
      if (bounds.windowState === "minimized") await set({ windowState: "normal" });
    },
    lookAgain: () => look(true),
    stop: () => clearInterval(timer),
  };
}

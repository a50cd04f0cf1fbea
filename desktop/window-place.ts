import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { createSerialQueue } from "../base/serial-queue";
import type { WindowBounds } from "../common/settings";
import type { BrowserSession } from "./browser-connection";

/** The browser tells of no move, so the bounds are looked at now and then. */
const INTERVAL_MS = 500;

interface WindowPlaceInput {
  browser: BrowserSession;
  targetId: string;
  minWidth: number;
  minHeight: number;
  onChange(bounds: WindowBounds): void;
}

interface WindowPlace {
  /** Begins to tell of changes: what went before was not the user's doing. */
  watch(): Promise<void>;
  put(place: { width: number; height: number; x?: number; y?: number }): Promise<void>;
  bounds(): Promise<WindowBounds>;
  restoreIfMinimised(): Promise<void>;
  /** Tells of a change at once instead of at the next turn. */
  look(): Promise<void>;
  stop(): void;
}

/** Where one window stands on the screen. */
export function createWindowPlace(input: WindowPlaceInput): WindowPlace {
  const { browser, targetId, minWidth, minHeight, onChange } = input;
  const state = { seen: "", isAtRest: false };
  let timer: NodeJS.Timeout | undefined;

  // A look that began before the window was put elsewhere would set it back afterwards.
  const inTurn = createSerialQueue();

  const read = () => browser.send("Browser.getWindowForTarget", { targetId });
  async function set(bounds: Protocol.Browser.Bounds) {
    const { windowId } = await read();
    await browser.send("Browser.setWindowBounds", { windowId, bounds });
  }

  async function lookNow() {
    const { bounds } = await read();
    const { width = 0, height = 0, left = 0, top = 0, windowState } = bounds;
    if (timer === undefined || windowState === "minimized") return;
    const now = JSON.stringify(bounds);
    if (now !== state.seen) {
      Object.assign(state, { seen: now, isAtRest: false });
      onChange({ width, height, x: left, y: top });
    } else if (!state.isAtRest) {
      state.isAtRest = true;
      // The protocol has no smallest size. Once the user has let go, the window is set back.
      const isTooSmall = width < minWidth || height < minHeight;
      if (isTooSmall && windowState === "normal") {
        await set({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
      }
    }
  }

  const look = () => inTurn(lookNow);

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
    // The browser itself remembers a maximised window and opens it so: that one is left alone.
    if (isThere) return;
    await makeNormal();
    await set(wanted);
  }

  return {
    async watch() {
      const { bounds } = await read();
      state.seen = JSON.stringify(bounds);
      timer = setInterval(() => void look().catch(() => undefined), INTERVAL_MS);
      timer.unref();
    },
    put: (place) => inTurn(() => putNow(place)),
    async bounds() {
      const { width = 0, height = 0, left = 0, top = 0 } = (await read()).bounds;
      return { width, height, x: left, y: top };
    },
    async restoreIfMinimised() {
      const { bounds } = await read();
      if (bounds.windowState === "minimized") await set({ windowState: "normal" });
    },
    look,
    stop: () => clearInterval(timer),
  };
}

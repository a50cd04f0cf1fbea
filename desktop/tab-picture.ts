import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { BrowserSession } from "./browser-connection";

/** More at once would bring no more pictures. */
const FRAME_INTERVAL_MS = 33;
const RETRY_MS = 100;

export interface TabPictureInput {
  session: BrowserSession;
  /** Settles when the user can see it. */
  draw(picture: string, type: string): Promise<void>;
}

/** Pictures of a page, whenever it changes. */
export function createTabPicture({ session, draw }: TabPictureInput) {
  let isRunning = false;

  session.on("Page.screencastFrame", (frame) => void take(frame));

  async function take({ data, sessionId }: Protocol.Page.ScreencastFrameEvent) {
    const pause = wait(FRAME_INTERVAL_MS, undefined, { ref: false });
    await draw(data, "image/png").catch(() => undefined);
    await pause;
    session.tell("Page.screencastFrameAck", { sessionId });
  }

  async function start() {
    isRunning = true;
    while (isRunning) {
      try {
        return await session.send("Page.startScreencast", { format: "png" });
      } catch {
        // The page is on its way to another one.
        await wait(RETRY_MS, undefined, { ref: false });
      }
    }
  }

  return {
    start: () => void start(),
    stop() {
      isRunning = false;
      session.tell("Page.stopScreencast");
    },
  };
}

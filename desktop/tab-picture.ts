import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { BrowserSession } from "./browser-connection";

/** More pictures at once would not bring more of them. */
const INTERVAL_MS = 33;
/** Without a picture for so long, nothing moves any more. Where much does, pictures come slowly. */
const QUIET_MS: Record<Format, number> = { png: 100, jpeg: 600 };
const RETRY_MS = 100;
/**
 * Now and then the browser sends no first picture, or none when the page's size has just changed.
 * Each further wait is longer, since a large picture takes its time on a busy machine.
 */
const MISSING_MS = 500;
const MOST_MISSING_MS = 60_000;
/** In base64. Above it, the exact form takes so long that few pictures come. */
const LARGE_PICTURE = 330_000;

const PNG_START = "iVBOR";

type Format = "png" | "jpeg";

/**
 * Pictures of a page, whenever it changes. They are exact, and only while much moves a little less.
 * `draw` settles when the user can see one.
 */
export function createTabPicture(
  session: BrowserSession,
  draw: (picture: string, type: string) => Promise<void>,
) {
  let isShown = false;
  let format: Format = "png";
  /** The next picture is the first of a new series: nothing can have been lost before it. */
  let isFirst = false;
  let quiet: NodeJS.Timeout | undefined;
  let renewal: NodeJS.Timeout | undefined;
  let missingMs = MISSING_MS;
  let series = 0;

  session.on("Page.screencastFrame", (frame) => void take(frame));

  async function take({ data, sessionId }: Protocol.Page.ScreencastFrameEvent) {
    clearTimeout(quiet);
    missingMs = MISSING_MS;
    const acknowledge = () => session.tell("Page.screencastFrameAck", { sessionId });
    // One of the last series may still arrive in the other form.
    const type = data.startsWith(PNG_START) ? "image/png" : "image/jpeg";
    const drawn = draw(data, type).catch(() => undefined);
    const wasFirst = isFirst;
    isFirst = false;
    if (wasFirst) {
      acknowledge();
      await drawn;
      if (format === "jpeg") awaitQuiet();
    } else if (format === "png" && data.length > LARGE_PICTURE) {
      restart("jpeg");
    } else {
      await Promise.all([drawn, wait(INTERVAL_MS, undefined, { ref: false })]);
      acknowledge();
      awaitQuiet();
    }
  }

  /** What came while one was being drawn is lost, and it may have been the last change. */
  function awaitQuiet(quietMs = QUIET_MS[format]) {
    clearTimeout(quiet);
    quiet = setTimeout(() => restart("png"), quietMs);
    quiet.unref();
  }

  function restart(next: Format) {
    if (!isShown) return;
    format = next;
    session.tell("Page.stopScreencast");
    void start();
  }

  async function start() {
    series += 1;
    const own = series;
    while (isShown && own === series) {
      try {
        isFirst = true;
        await session.send("Page.startScreencast", { format, quality: 80 });
        if (isFirst && own === series) awaitMissing();
        return;
      } catch {
        // The page is on its way to another one.
        await wait(RETRY_MS, undefined, { ref: false });
      }
    }
  }

  function awaitMissing() {
    awaitQuiet(missingMs);
    missingMs = Math.min(2 * missingMs, MOST_MISSING_MS);
  }

  return {
    show() {
      if (isShown) return;
      isShown = true;
      void start();
    },
    /** The page has another size. */
    resized() {
      clearTimeout(renewal);
      renewal = setTimeout(() => restart("png"), MISSING_MS);
      renewal.unref();
    },
    hide() {
      isShown = false;
      clearTimeout(quiet);
      session.tell("Page.stopScreencast");
    },
  };
}

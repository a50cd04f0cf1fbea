/*
 * Opens a small window over the one that hangs, asks its question there and turns the pressed
 * button into a boolean. The page is released to run only after its listeners, protocol domains
 * and window bounds have been set up; then an evaluated promise waits for the press. Once the page
 * has opened, its window is closed again on every way out.
 */
import type { BrowserConnection } from "./browser-connection";
import type { BrowserPages } from "./browser-pages";

const MARKUP = `<!doctype html>
<title>Vantor is not responding</title>
<style>
  :root { color-scheme: dark; }
  body { margin: 24px; overflow: hidden; background: #101317; color: #d7dce2; font: 13px/1.5 system-ui, sans-serif; }
  h1 { margin: 0 0 6px; font-size: 15px; }
  footer { display: flex; justify-content: end; gap: 8px; margin-top: 20px; }
  button { height: 30px; padding: 0 14px; font: inherit; }
</style>
<h1>Vantor is not responding</h1>
Wait a little longer, or close its window. What was not saved there is then lost.
<footer>
  <button value="wait" autofocus>Wait</button>
  <button value="close">Close window</button>
</footer>`;
const QUESTION_URL = `data:text/html,${encodeURIComponent(MARKUP)}`;
const SIZE = { width: 480, height: 176 };

const CHOICE = `new Promise((choose) => {
  for (const button of document.querySelectorAll("button")) {
    button.onclick = () => choose(button.value);
  }
})`;

/**
 * In a window of its own, since the one that hangs can draw nothing. Closing it means to wait. True
 * when the user gives the other window up.
 */
export async function askToGiveUp(
  { browser, session }: BrowserConnection,
  pages: BrowserPages,
  hangingId: string,
  noLongerNeeded: AbortSignal,
): Promise<boolean> {
  const { sessionId, targetInfo } = await pages.open(QUESTION_URL, (page) => page);
  const { targetId } = targetInfo;
  const close = () => browser.tell("Target.closeTarget", { targetId });
  const page = session(sessionId);
  try {
    const loaded = new Promise<void>((resolve, reject) => {
      page.on("Page.loadEventFired", () => resolve());
      // Where memory has run out, this page may end as well, and then answers nothing any more.
      page.on("Inspector.targetCrashed", () => {
        reject(new Error("The question crashed"));
        close();
      });
    });
    // Enabled before the page is released below, or its load event could pass unheard and `loaded`
    // would stay pending.
    page.tell("Page.enable");
    page.tell("Inspector.enable");
    const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId });
    const hanging = await browser.send("Browser.getWindowForTarget", { targetId: hangingId });
    const { left = 0, top = 0, width = 0, height = 0 } = hanging.bounds;
    // Centred across, with a third of the spare height above: for a window of 1280 by 800 at 100,
    // 50 the question lands at 500, 258.
    const middle = {
      left: left + Math.round((width - SIZE.width) / 2),
      top: top + Math.round((height - SIZE.height) / 3),
    };
    browser.tell("Browser.setWindowBounds", { windowId, bounds: { ...SIZE, ...middle } });
    await page.send("Runtime.runIfWaitingForDebugger");
    await loaded;
    // A signal that has aborted already fires no event, so the listener below would miss an answer
    // that came while the question loaded.
    if (noLongerNeeded.aborted) return false;
    noLongerNeeded.addEventListener("abort", close);
    const { result } = await page.send("Runtime.evaluate", {
      expression: CHOICE,
      awaitPromise: true,
      returnByValue: true,
    });
    return result.value === "close";
  } catch {
    // Any failure after the opening counts as waiting: giving up takes a press of the close
    // button.
    return false;
  } finally {
    close();
  }
}

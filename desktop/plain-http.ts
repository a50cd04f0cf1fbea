import { isOwnHost } from "../common/web-address";
import type { BrowserSession } from "./browser-connection";

/** Stands in the browser's message to the user, whatever the language. */
const SPEAKS_NO_HTTPS = "ERR_SSL_PROTOCOL_ERROR";

/**
 * Development servers on this computer hardly ever speak HTTPS, which is what an address without a
 * scheme means. Whenever the browser says so, also after a reload, the page by HTTP takes the place of
 * that message, and the way back doesn't lead there again.
 */
export function preferPlainHttp(session: BrowserSession) {
  session.on("Page.frameNavigated", ({ frame: { parentId, unreachableUrl: url = "" } }) => {
    if (parentId !== undefined || !url.startsWith("https:") || !isOwnHost(url)) return;
    const plain = JSON.stringify(url.replace("https:", "http:"));
    session.tell("Runtime.evaluate", {
      expression: `(function look() {
        if (document.readyState === "loading") addEventListener("DOMContentLoaded", look);
        else if (document.body.innerText.includes("${SPEAKS_NO_HTTPS}")) location.replace(${plain});
      })()`,
    });
  });
}

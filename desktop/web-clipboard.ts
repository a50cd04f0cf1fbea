import type { BrowserConnection, BrowserSession } from "./browser-connection";
import type { ClipboardContent } from "./layer-operations";

/** Exists nowhere; the one page there may use the clipboard, and no web site may. */
const ORIGIN = "https://clipboard.vantor.internal";

export interface WebClipboard {
  provide(content: ClipboardContent): Promise<void>;
}

/** `session` is a page that nobody sees. */
export async function createWebClipboard(
  connection: BrowserConnection,
  session: BrowserSession,
  script: string,
  onCopied: (content: ClipboardContent) => void,
): Promise<WebClipboard> {
  session.on("Fetch.requestPaused", ({ requestId }) => {
    const responseHeaders = [{ name: "content-type", value: "text/html" }];
    session.fulfill(
      { requestId, responseCode: 200, responseHeaders },
      Buffer.from("<!doctype html>"),
    );
  });
  session.on("Runtime.bindingCalled", ({ name, payload }) => {
    if (name === "vantorCopied") onCopied(JSON.parse(payload));
  });
  const loaded = new Promise<void>((resolve) => session.on("Page.loadEventFired", () => resolve()));
  await Promise.all([
    connection.browser.send("Browser.grantPermissions", {
      origin: ORIGIN,
      permissions: ["clipboardReadWrite", "clipboardSanitizedWrite"],
    }),
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: "vantorCopied" }),
    session.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] }),
    session.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
    session.send("Runtime.runIfWaitingForDebugger"),
  ]);
  await session.send("Page.navigate", { url: `${ORIGIN}/` });
  await loaded;
  await session.send("Runtime.evaluate", { expression: script });

  return {
    async provide(content) {
      await session.send("Runtime.evaluate", {
        expression: `vantorProvide(${JSON.stringify(content)})`,
        awaitPromise: true,
        userGesture: true,
      });
    },
  };
}

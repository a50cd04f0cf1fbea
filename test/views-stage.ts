import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { createBrowserDesktop } from "../desktop/browser-desktop";
import type { Desktop, DesktopWindow } from "../desktop/desktop";
import type { EmbeddedView, ViewEvent, ViewOptions } from "../desktop/embedded-views";
import { outFolder } from "./app";
import { readDebugPort } from "./debug-port";
import { temporaryFolder } from "./temporary-folder";

/** Where the place for the views lies in the window. */
export const PLACE = { x: 320, y: 40, width: 800, height: 600 };

export interface ViewsStage {
  desktop: Desktop;
  window: DesktopWindow;
  page: Page;
  profileFolder: string;
  /** Makes a view in the place and shows it, until the test ends: a web page until the next one. */
  open(options: ViewOptions): Promise<OpenView>;
  end(): Promise<void>;
}

export interface OpenView {
  view: EmbeddedView;
  events: ViewEvent[];
}

/** The window layer alone, with a page that is nothing but a text field and a place for views. */
export async function stageViews(): Promise<ViewsStage> {
  let forget = async () => undefined as unknown;
  const folder = temporaryFolder((remove) => {
    forget = remove;
  });
  const profileFolder = join(folder, "browser");
  const desktop = createBrowserDesktop({
    profileFolder,
    outFolder,
    answer: async (_channel, payload) => payload,
    mayNavigate: (url, isMainFrame) =>
      isMainFrame ? url === "https://vantor.internal/" : url.endsWith("/allowed"),
    debugPort: "0",
    onLastWindowClosed: () => undefined,
    onBrowserGone: () => undefined,
  });
  const size = { width: 1200, height: 760, minWidth: 960, minHeight: 640 };
  const opened = desktop.openWindow({ title: "Vantor", ...size });
  const port = await readDebugPort(profileFolder);
  const browser: Browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const window = await opened;
  const page = browser.contexts()[0]?.pages()[0] as Page;
  await page.evaluate(({ x, y, width, height }) => {
    document.body.innerHTML = `<textarea id="editor" aria-label="Editor"></textarea>
      <div id="place" style="position:fixed;left:${x}px;top:${y}px;width:${width}px;height:${height}px"></div>`;
    // The page's start-up fails without its main process, and says so over everything.
    const style = new CSSStyleSheet();
    style.replaceSync(".startup-failure { display: none !important }");
    document.adoptedStyleSheets.push(style);
  }, PLACE);

  let lastTab: EmbeddedView | undefined;

  return {
    desktop,
    window,
    page,
    profileFolder,
    async open(options) {
      await page.evaluate((id) => {
        document.querySelector("#place")?.setAttribute("data-view", id);
      }, options.id);
      const view = await desktop.views.create(window, options);
      if (options.kind === "preview") onTestFinished(() => view.destroy());
      else {
        // The browser of all tabs ends with the last one, and takes longer to start than most tests.
        lastTab?.destroy();
        lastTab = view;
      }
      const events: ViewEvent[] = [];
      view.on((event) => events.push(event));
      view.show();
      return { view, events };
    },
    async end() {
      await browser.close();
      await desktop.dispose();
      await forget();
    },
  };
}

/** A web site of this machine, until the test ends. Its address ends with a slash. */
export async function serveSite(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

/** A web site with a page for each path. */
export const servePages = (pages: Record<string, string>) =>
  serveSite(({ url = "" }, response) => {
    const page = pages[url];
    response.writeHead(page === undefined ? 404 : 200, { "content-type": "text/html" });
    response.end(page);
  });

import type { EmbeddedView, TabOptions, ViewEvent } from "./embedded-views";
import type { LayerOperations, LayerReport } from "./layer-operations";
import type { PageWorld } from "./page-world";
import { type TabPage, watchTabPage } from "./tab-page";
import { CRASHED } from "./tab-questions";
import { createTabScreen } from "./tab-screen";
import { createTabTools, toolsIdOf } from "./tab-tools";
import { createViewEvents } from "./view-events";
import type { WebBrowser } from "./web-browser";
import type { WindowUi } from "./window-ui";

interface BrowserTabInput {
  options: TabOptions;
  web: WebBrowser;
  guardScript: string;
  layer: PageWorld<LayerOperations>;
  ui: WindowUi;
}

export interface BrowserTab extends EmbeddedView {
  take(report: LayerReport): void;
}

/** A web page in the second browser. When that has ended by itself, the next page begins it anew. */
export async function openBrowserTab(input: BrowserTabInput): Promise<BrowserTab> {
  const { id } = input.options;
  const { layer } = input;
  const { emit, on } = createViewEvents();
  let url = "about:blank";
  let isShown = false;
  let isGone = false;

  const open = () => openTabPage({ ...input, emit, onGone: () => void offerAgain() });
  let tab = await open();
  on((event) => {
    if (event.kind === "state") url = event.url;
  });

  async function load(next: string) {
    if (isGone) {
      isGone = false;
      tab = await open().catch((error) => {
        isGone = true;
        throw error;
      });
      if (isShown) tab.show();
    }
    await tab.load(next);
    // The tab itself tells a little later, which may be too late.
    url = next;
  }

  async function offerAgain() {
    isGone = true;
    emit({ kind: "crashed" });
    layer.tell("remove", toolsIdOf(id));
    const reply = await layer.call("ask", id, CRASHED).catch(() => null);
    if (reply && isGone) await load(url).catch(() => undefined);
  }

  return {
    take: (report) => tab.take(report),
    load,
    reload() {
      if (isGone) load(url).catch(() => undefined);
      else tab.reload();
    },
    goBack: () => tab.goBack(),
    goForward: () => tab.goForward(),
    show() {
      isShown = true;
      tab.show();
    },
    hide() {
      isShown = false;
      tab.hide();
    },
    destroy: () => tab.destroy(),
    zoom: () => undefined,
    openDevTools: () => tab.openDevTools(),
    send: (method, ...params) => tab.send(method, ...params),
    frames: () => tab.frames(),
    on,
  };
}

interface TabPageOptions extends BrowserTabInput {
  emit(event: ViewEvent): void;
  /** The browser has ended by itself. */
  onGone(): void;
}

async function openTabPage(input: TabPageOptions): Promise<Omit<BrowserTab, "on" | "zoom">> {
  const { options, web, layer, onGone } = input;
  const { id } = options;
  let isEnding = false;
  let page: TabPage | undefined;

  const tab = await web.openTab({
    onDownload: (download) => page?.downloading(download),
    onGone,
  });
  const { session } = tab;
  const tools = createTabTools(id, tab, web, layer);
  page = await watchTabPage({
    ...input,
    tab,
    openDevTools: tools.toggle,
    isEnding: () => isEnding,
  });
  const { history, exit, loading, frames, picked } = page;
  const screen = await createTabScreen(id, tab, web, layer);

  return {
    take(report) {
      if (report.id !== id) tools.take(report);
      else if (report.kind === "picked") picked(report.value);
      else screen.take(report);
    },
    load: loading.load,
    reload: loading.reload,
    goBack: () => void exit.clear().then(history.goBack),
    goForward: () => void exit.clear().then(history.goForward),
    show() {
      layer.tell("show", id);
      screen.show();
      tools.show();
    },
    hide() {
      layer.tell("hide", id);
      screen.hide();
      tools.hide();
    },
    destroy() {
      isEnding = true;
      tools.close();
      layer.tell("remove", id);
      web.closeTab(tab);
    },
    openDevTools: tools.toggle,
    send: session.send,
    frames,
  };
}

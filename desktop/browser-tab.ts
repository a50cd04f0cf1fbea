import type { EmbeddedView, TabOptions } from "./embedded-views";
import type { LayerOperations, LayerReport } from "./layer-operations";
import type { PageWorld } from "./page-world";
import { type TabPage, watchTabPage } from "./tab-page";
import { createTabScreen } from "./tab-screen";
import { createTabTools } from "./tab-tools";
import { createViewEvents } from "./view-events";
import type { WebBrowser } from "./web-browser";
import type { WindowUi } from "./window-ui";

export interface BrowserTabInput {
  options: TabOptions;
  web: WebBrowser;
  guardScript: string;
  layer: PageWorld<LayerOperations>;
  ui: WindowUi;
}

export interface BrowserTab extends EmbeddedView {
  take(report: LayerReport): void;
}

/** A web page in the second browser. */
export async function openBrowserTab(input: BrowserTabInput): Promise<BrowserTab> {
  const { options, web, layer } = input;
  const { id } = options;
  const { emit, on } = createViewEvents();
  let isEnding = false;
  let page: TabPage | undefined;

  const tab = await web.openTab({
    onDownload: (download) => page?.downloading(download),
    onGone: () => emit({ kind: "crashed" }),
  });
  const { session } = tab;
  const tools = createTabTools(id, tab, web, layer);
  page = await watchTabPage({
    ...input,
    tab,
    emit,
    openDevTools: tools.toggle,
    isEnding: () => isEnding,
  });
  const { history, exit, frames, picked } = page;
  const screen = await createTabScreen(id, tab, web, layer);

  return {
    take(report) {
      if (report.id !== id) tools.take(report);
      else if (report.kind === "picked") picked(report.value);
      else screen.take(report);
    },
    async load(url) {
      await exit.clear();
      const { errorText } = await session.send("Page.navigate", { url });
      if (errorText !== undefined) throw new Error(errorText);
    },
    reload: () => void exit.clear().then(() => session.tell("Page.reload")),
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
    zoom: () => undefined,
    openDevTools: tools.toggle,
    send: session.send,
    frames,
    on,
  };
}

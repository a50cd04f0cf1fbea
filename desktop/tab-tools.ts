import type { LayerOperations, LayerReport } from "./layer-operations";
import type { PageWorld } from "./page-world";
import { createTabScreen, type TabScreen } from "./tab-screen";
import type { WebBrowser } from "./web-browser";
import type { AttachedTab } from "./web-pages";

interface TabTools {
  /** Opens them, or closes them again. */
  toggle(): void;
  show(): void;
  hide(): void;
  close(): void;
  take(report: LayerReport): void;
}

const SUFFIX = "-tools";

export const toolsIdOf = (tabId: string) => `${tabId}${SUFFIX}`;

/** The tab that an id belongs to, its own or that of its tools. */
export const tabIdOf = (id: string) => (id.endsWith(SUFFIX) ? id.slice(0, -SUFFIX.length) : id);

/** The browser's developer tools, below the page that they look at. */
export function createTabTools(
  tabId: string,
  tab: AttachedTab,
  web: WebBrowser,
  layer: PageWorld<LayerOperations>,
): TabTools {
  const id = toolsIdOf(tabId);
  let opened: Promise<{ page: AttachedTab; screen: TabScreen }> | undefined;
  let isShown = false;
  const withScreen = (use: (screen: TabScreen) => void) =>
    void opened?.then(({ screen }) => use(screen)).catch(() => undefined);

  async function open() {
    const page = await web.openDevTools(tab);
    const screen = await createTabScreen(id, page, web, layer);
    await layer.call("addTools", tabId, id);
    if (isShown) screen.show();
    return { page, screen };
  }

  function close() {
    const closing = opened;
    opened = undefined;
    layer.tell("remove", id);
    void closing
      ?.then(({ page }) =>
        tab.connection.browser.tell("Target.closeTarget", { targetId: page.targetId }),
      )
      .catch(() => undefined);
  }

  return {
    toggle() {
      if (opened) return close();
      opened = open();
      opened.catch(() => {
        opened = undefined;
      });
    },
    close,
    show() {
      isShown = true;
      withScreen((screen) => screen.show());
    },
    hide() {
      isShown = false;
      withScreen((screen) => screen.hide());
    },
    take: (report) => withScreen((screen) => screen.take(report)),
  };
}

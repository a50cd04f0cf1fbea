import type { LayerOperations, LayerReport } from "./layer-operations";
import type { PageWorld } from "./page-world";
import { createTabInput } from "./tab-input";
import { createTabPicture } from "./tab-picture";
import { createTabSize } from "./tab-size";
import type { WebBrowser } from "./web-browser";
import type { AttachedTab } from "./web-pages";

export interface TabScreen {
  take(report: LayerReport): void;
  show(): void;
  hide(): void;
}

/** A page of the second browser as a picture in the window's page, which takes mouse and keys. */
export async function createTabScreen(
  id: string,
  { connection, session, targetId }: AttachedTab,
  web: WebBrowser,
  layer: PageWorld<LayerOperations>,
): Promise<TabScreen> {
  const { windowId } = await connection.browser.send("Browser.getWindowForTarget", { targetId });
  const input = createTabInput(session, web.provideClipboard);
  const picture = createTabPicture(session, (data, type) => layer.call("draw", id, data, type));
  const size = createTabSize(connection.browser, session, windowId, picture.resized);

  return {
    take(report) {
      if (report.kind === "size") size.change(report);
      else if (report.kind !== "zoomKey" && report.kind !== "picked") input.take(report);
    },
    show() {
      size.minimise(false);
      picture.show();
    },
    hide() {
      picture.hide();
      size.minimise(true);
    },
  };
}

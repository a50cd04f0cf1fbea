import type { Protocol } from "devtools-protocol";
import type { BrowserConnection, BrowserSession } from "./browser-connection";
import { type BrowserTab, openBrowserTab } from "./browser-tab";
import type { EmbeddedView, ViewOptions } from "./embedded-views";
import type { LayerOperations, LayerReport } from "./layer-operations";
import { guardPageFrames } from "./page-frames";
import { createPageWorld } from "./page-world";
import { createPreviewFrames } from "./preview-frames";
import type { WebBrowser } from "./web-browser";

export interface WindowViewsInput {
  connection: BrowserConnection;
  session: BrowserSession;
  mainFrameId: string;
  layerScript: Promise<string>;
  guardScript: string;
  web: WebBrowser;
}

export interface WindowViews {
  create(options: ViewOptions): Promise<EmbeddedView>;
  /** True when the request was a preview's, and is being answered. */
  answerRequest(request: Protocol.Fetch.RequestPausedEvent): boolean;
  /** True when a preview began it, which hears of the refusal. */
  refuseDownload(url: string, frameId: string): boolean;
  /** The page is gone, and its views with it. */
  end(): void;
}

const WORLD = "vantor-views";

/** Everything that is shown within one window's page. */
export function createWindowViews(input: WindowViewsInput): WindowViews {
  const { connection, session, mainFrameId, layerScript, guardScript, web } = input;
  const tabs = new Map<string, BrowserTab>();
  const layer = createPageWorld<LayerOperations>({
    session,
    mainFrameId,
    script: layerScript,
    name: WORLD,
    global: "vantorViews",
  });
  const { call, tell } = layer;

  session.tell("Runtime.addBinding", { name: "vantorViewReport", executionContextName: WORLD });
  session.on("Runtime.bindingCalled", ({ name, payload }) => {
    if (name !== "vantorViewReport") return;
    const report: LayerReport = JSON.parse(payload);
    if (report.kind === "zoomKey") previews.zoomKey(report);
    else tabs.get(report.id)?.take(report);
  });

  const previews = createPreviewFrames(session, layer);
  guardPageFrames({
    connection,
    session,
    guardScript,
    onAttached: previews.attached,
    onDetached: previews.detached,
    onReport: previews.reported,
  });

  async function createTab(id: string): Promise<EmbeddedView> {
    await call("addTab", id);
    const tab = await openBrowserTab({
      web,
      layer: {
        show: () => tell("show", id),
        hide: () => tell("hide", id),
        remove() {
          tabs.delete(id);
          tell("remove", id);
        },
        draw: (picture, type) => call("draw", id, picture, type),
      },
    });
    tabs.set(id, tab);
    return tab;
  }

  return {
    create: (options) =>
      options.kind === "tab" ? createTab(options.id) : previews.create(options),
    answerRequest: previews.answerRequest,
    refuseDownload: previews.refuseDownload,
    end() {
      previews.end();
      for (const tab of tabs.values()) tab.destroy();
    },
  };
}

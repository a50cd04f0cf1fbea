import type { Protocol } from "devtools-protocol";
import type { BrowserConnection, BrowserSession } from "./browser-connection";
import { type BrowserTab, openBrowserTab } from "./browser-tab";
import type { EmbeddedView, TabOptions, ViewOptions } from "./embedded-views";
import type { FrameReport } from "./frame-reports";
import { guardFrames } from "./guarded-frames";
import type { LayerOperations, LayerReport } from "./layer-operations";
import { createPageWorld } from "./page-world";
import { createPreviewFrames } from "./preview-frames";
import { isRepeated, repeatInPage } from "./repeated-input";
import { tabIdOf } from "./tab-tools";
import type { WebBrowser } from "./web-browser";
import type { WindowUi } from "./window-ui";

interface WindowViewsInput {
  connection: BrowserConnection;
  session: BrowserSession;
  mainFrameId: string;
  layerScript: Promise<string>;
  /** For frames within the window's page. */
  guardScript: string;
  /** For web pages. */
  tabGuardScript: Promise<string>;
  web: WebBrowser;
  ui: WindowUi;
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
  const { connection, session, mainFrameId, layerScript, guardScript, tabGuardScript, web, ui } =
    input;
  const tabs = new Map<string, BrowserTab>();
  const layer = createPageWorld<LayerOperations>({
    session,
    mainFrameId,
    script: layerScript,
    name: WORLD,
    global: "vantorViews",
  });

  session.tell("Runtime.addBinding", { name: "vantorViewReport", executionContextName: WORLD });
  session.on("Runtime.bindingCalled", ({ name, payload }) => {
    if (name !== "vantorViewReport") return;
    const report: LayerReport = JSON.parse(payload);
    if (report.kind === "zoomKey") previews.zoomKey(report);
    else tabs.get(tabIdOf(report.id))?.take(report);
  });

  const previews = createPreviewFrames(session, layer);
  // Left to itself, Ctrl+W in a frame of another host would close the window.
  guardFrames<FrameReport>({
    connection,
    session,
    guardScript,
    onAttached: previews.attached,
    onDetached: previews.detached,
    onReport(report, frame) {
      if (!isRepeated(report)) previews.reported(frame, report);
      // The frame may be gone by then.
      else void repeatInPage(session, frame.outerId, report).catch(() => undefined);
    },
  });

  async function createTab(options: TabOptions): Promise<EmbeddedView> {
    const { id } = options;
    await layer.call("addTab", id);
    const guard = await tabGuardScript;
    const opening = openBrowserTab({ options, web, guardScript: guard, layer, ui });
    const tab = await opening.catch((error) => {
      layer.tell("remove", id);
      throw error;
    });
    tabs.set(id, tab);
    return {
      ...tab,
      destroy() {
        tabs.delete(id);
        tab.destroy();
      },
    };
  }

  return {
    create: (options) => (options.kind === "tab" ? createTab(options) : previews.create(options)),
    answerRequest: previews.answerRequest,
    refuseDownload: previews.refuseDownload,
    end() {
      previews.end();
      for (const tab of tabs.values()) tab.destroy();
      tabs.clear();
    },
  };
}

import type { Protocol } from "devtools-protocol";
import type { BrowserConnection, BrowserSession } from "./browser-connection";
import { type BrowserTab, openBrowserTab } from "./browser-tab";
import type { EmbeddedView, PreviewOptions, ViewEvent, ViewOptions } from "./embedded-views";
import type { LayerOperations, LayerReport } from "./layer-operations";
import { guardPageFrames, type PageFrame } from "./page-frames";
import { createPageWorld } from "./page-world";
import { answerPreviewRequest, frameMarkup, previewIdIn, toFrameAddress } from "./preview-frames";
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
  /** The page is gone, and its views with it. */
  end(): void;
}

const WORLD = "vantor-views";

interface Preview extends PreviewOptions {
  frameId?: string;
  frame?: PageFrame;
  emit(event: ViewEvent): void;
}

export function createWindowViews(input: WindowViewsInput): WindowViews {
  const { connection, session, mainFrameId, layerScript, guardScript, web } = input;
  const previews = new Map<string, Preview>();
  const tabs = new Map<string, BrowserTab>();
  const views = new Map<string, EmbeddedView>();
  const { call, tell } = createPageWorld<LayerOperations>({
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
    tabs.get(report.id)?.take(report);
  });

  const previewIn = (frame: PageFrame) =>
    [...previews.values()].find(({ frameId }) => frameId === frame.outerId);

  guardPageFrames({
    connection,
    session,
    guardScript,
    onAttached(frame) {
      const preview = previewIn(frame);
      if (!preview) return;
      if (frame.id === frame.outerId) preview.frame = frame;
      frame.session.on("Fetch.requestPaused", (request) => {
        void answerPreviewRequest(frame.session, preview, request);
      });
      frame.session.tell("Fetch.enable", { patterns: [{ urlPattern: "http*" }] });
    },
    onDetached: () => undefined,
    onReport(frame, report) {
      if (report.kind === "newWindow" || report.kind === "download" || report.kind === "blocked") {
        previewIn(frame)?.emit(report);
      }
    },
  });

  async function createPreview(options: PreviewOptions): Promise<EmbeddedView> {
    const { id, shows } = options;
    const listeners = new Set<(event: ViewEvent) => void>();
    const preview: Preview = {
      ...options,
      emit(event) {
        for (const listener of listeners) listener(event);
      },
    };
    previews.set(id, preview);
    await call("addFrame", id, frameMarkup(shows));
    return {
      load: (url) => call("load", id, toFrameAddress(id, url)),
      reload: () => undefined,
      goBack: () => undefined,
      goForward: () => undefined,
      show: () => tell("show", id),
      hide: () => tell("hide", id),
      destroy() {
        previews.delete(id);
        views.delete(id);
        tell("remove", id);
      },
      zoom: (factor) => tell("zoom", id, factor),
      openDevTools: () => undefined,
      send: (method, ...params) => {
        if (!preview.frame) return Promise.reject(new Error("The preview has not loaded"));
        return preview.frame.session.send(method, ...params);
      },
      frames: async () => [],
      on(listener) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    };
  }

  async function createTab(id: string): Promise<EmbeddedView> {
    await call("addTab", id);
    const tab = await openBrowserTab({
      web,
      layer: {
        show: () => tell("show", id),
        hide: () => tell("hide", id),
        remove() {
          tabs.delete(id);
          views.delete(id);
          tell("remove", id);
        },
        draw: (picture, type) => call("draw", id, picture, type),
      },
    });
    tabs.set(id, tab);
    return tab;
  }

  return {
    async create(options) {
      const view = await (options.kind === "tab" ? createTab(options.id) : createPreview(options));
      views.set(options.id, view);
      return view;
    },
    answerRequest(paused) {
      const id = previewIdIn(paused.request.url);
      if (id === undefined) return false;
      const preview = previews.get(id);
      if (preview && paused.resourceType === "Document") preview.frameId = paused.frameId;
      void answerPreviewRequest(session, preview, paused);
      return true;
    },
    end() {
      for (const view of [...views.values()]) view.destroy();
    },
  };
}

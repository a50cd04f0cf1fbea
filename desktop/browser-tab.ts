import type { Protocol } from "devtools-protocol";
import type { BrowserSession } from "./browser-connection";
import type { EmbeddedView, TabOptions, ViewEvent } from "./embedded-views";
import type { LayerOperations, LayerReport } from "./layer-operations";
import type { PageWorld } from "./page-world";
import { chooseTabFiles } from "./tab-files";
import { createTabFrames } from "./tab-frames";
import { createTabHistory } from "./tab-history";
import { createTabMenu } from "./tab-menu";
import { createTabNetwork } from "./tab-network";
import { createTabQuestions } from "./tab-questions";
import type { TabReport } from "./tab-reports";
import { createTabScreen } from "./tab-screen";
import { createTabTools } from "./tab-tools";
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
  const { options, web, guardScript, layer, ui } = input;
  const { id } = options;
  const listeners = new Set<(event: ViewEvent) => void>();
  const emit = (event: ViewEvent) => {
    for (const listener of listeners) listener(event);
  };
  let isEnding = false;
  /** Where the list of days, times or colours was asked for. */
  let picker: { session: BrowserSession; contextId: number } | undefined;

  const tab = await web.openTab({
    onDownload: (download) => void reportDownload(download),
    onGone: () => emit({ kind: "crashed" }),
  });
  const { connection, session, targetId } = tab;
  const tools = createTabTools(id, tab, web, layer);
  const questions = createTabQuestions({
    session,
    ask: (question) => layer.call("ask", id, question),
    withdraw: () => layer.tell("withdraw", id),
    onQuestion: (question) => emit({ kind: "question", question }),
    isEnding: () => isEnding,
  });
  const network = createTabNetwork({
    questions,
    onBlocked: (url) => emit({ kind: "blocked", url }),
  });
  const history = createTabHistory(session, targetId, emit);
  const menu = createTabMenu({
    ...history,
    session,
    ui,
    pointer: () => layer.call("pointer", id),
    provideClipboard: async () => web.provideClipboard(await ui.readClipboard()),
    openLink: (url) => emit({ kind: "newWindow", url }),
    openDevTools: options.hasDevTools ? () => tools.toggle() : undefined,
  });
  const frames = createTabFrames({
    connection,
    session,
    guardScript,
    onReport: takeReport,
    prepare: (frame) => {
      frame.on("Page.fileChooserOpened", (chooser) => void chooseTabFiles(frame, chooser, ui));
      return Promise.all([
        network.watch(frame),
        frame.send("Page.setInterceptFileChooserDialog", { enabled: true }),
      ]);
    },
  });

  session.on("Page.windowOpen", ({ url }) => emit({ kind: "newWindow", url }));
  session.on("Inspector.targetCrashed", () => emit({ kind: "crashed" }));

  function takeReport(report: TabReport, from: BrowserSession, contextId: number) {
    switch (report.kind) {
      case "title":
        return history.report();
      case "look":
        return layer.tell("look", id, report.cursor, report.tooltip);
      case "menu":
        return void menu.open(report).catch(() => undefined);
      case "print":
        return void menu.print().catch(() => undefined);
      case "picker":
        picker = { session: from, contextId };
        return layer.tell("pick", id, report);
      default:
        return emit(report);
    }
  }

  async function reportDownload({ url, frameId }: Protocol.Browser.DownloadWillBeginEvent) {
    const known = await frames.list().catch(() => []);
    if (known.some((frame) => frame.id === frameId)) emit({ kind: "download", url });
  }

  // All of it answered before the first address: a tab that loads earlier may never answer again.
  await Promise.all([
    frames.ready,
    session.send("Inspector.enable"),
    session.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
    session.send("Input.setInterceptDrags", { enabled: true }),
    session.send("WebAuthn.enable", { enableUI: false }),
    session.send("Runtime.runIfWaitingForDebugger"),
  ]);
  const screen = await createTabScreen(id, tab, web, layer);

  return {
    ...history,
    take(report) {
      if (report.id !== id) return tools.take(report);
      if (report.kind !== "picked") return screen.take(report);
      picker?.session.tell("Runtime.evaluate", {
        expression: `vantorPicked(${JSON.stringify(report.value)})`,
        contextId: picker.contextId,
      });
    },
    async load(url) {
      const { errorText } = await session.send("Page.navigate", { url });
      if (errorText !== undefined) throw new Error(errorText);
    },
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
    frames: frames.list,
    on(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

import type { Protocol } from "devtools-protocol";
import type { BrowserSession } from "./browser-connection";
import type { TabOptions, ViewEvent } from "./embedded-views";
import type { LayerOperations } from "./layer-operations";
import type { PageWorld } from "./page-world";
import { preferPlainHttp } from "./plain-http";
import { createTabExit, type TabExit } from "./tab-exit";
import { chooseTabFiles } from "./tab-files";
import { createTabFrames, type TabFrames } from "./tab-frames";
import { createTabHistory, type TabHistory } from "./tab-history";
import { createTabLoading, type TabLoading } from "./tab-loading";
import { createTabMenu } from "./tab-menu";
import { createTabNetwork } from "./tab-network";
import { createTabQuestions } from "./tab-questions";
import type { TabReport } from "./tab-reports";
import type { WebBrowser } from "./web-browser";
import type { AttachedTab } from "./web-pages";
import type { WindowUi } from "./window-ui";

interface TabPageInput {
  options: TabOptions;
  tab: AttachedTab;
  web: WebBrowser;
  guardScript: string;
  layer: PageWorld<LayerOperations>;
  ui: WindowUi;
  emit(event: ViewEvent): void;
  openDevTools(): void;
  /** The tab is being closed, and its page has no say in that. */
  isEnding(): boolean;
}

export interface TabPage {
  history: TabHistory;
  exit: TabExit;
  loading: TabLoading;
  frames: TabFrames["list"];
  /** The user has chosen a day, a time or a colour. */
  picked(value: string): void;
  /** Any tab's: the page may have begun it. */
  downloading(download: Protocol.Browser.DownloadWillBeginEvent): void;
}

/** Settles when nothing passes unseen any more; only then may the page load. */
export async function watchTabPage(input: TabPageInput): Promise<TabPage> {
  const { options, tab, web, layer, ui, emit } = input;
  const { id, hasDevTools } = options;
  const { session } = tab;
  /** Where the list of days, times or colours was asked for. */
  let picker: { session: BrowserSession; contextId: number } | undefined;

  preferPlainHttp(session);
  const history = createTabHistory(session, tab.targetId, emit);
  const questions = createTabQuestions({
    session,
    ask: (question) => layer.call("ask", id, question),
    withdraw: () => layer.tell("withdraw", id),
    onQuestion: (question) => emit({ kind: "question", question }),
    isEnding: () => input.isEnding() || exit.isForced(),
  });
  const exit = createTabExit(session, history, questions);
  const loading = createTabLoading(session, history, exit);
  const network = createTabNetwork(questions, (url) => emit({ kind: "blocked", url }));
  const menu = createTabMenu({
    session,
    ui,
    history,
    reload: loading.reload,
    pointer: () => layer.call("pointer", id),
    provideClipboard: async () => web.provideClipboard(await ui.readClipboard()),
    openLink: (url) => emit({ kind: "newWindow", url }),
    openDevTools: hasDevTools ? input.openDevTools : undefined,
  });

  function take(report: TabReport, from: BrowserSession, contextId: number) {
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

  const frames = createTabFrames({
    ...tab,
    guardScript: input.guardScript,
    onReport: take,
    prepare(frame) {
      frame.on("Page.fileChooserOpened", (chooser) => void chooseTabFiles(frame, chooser, ui));
      frame.on("Page.windowOpen", ({ url, userGesture }) =>
        emit({ kind: "newWindow", url, ...(!userGesture && { isUnasked: true }) }),
      );
      return Promise.all([
        network.watch(frame),
        frame.send("Page.setInterceptFileChooserDialog", { enabled: true }),
      ]);
    },
  });
  session.on("Inspector.targetCrashed", () => emit({ kind: "crashed" }));

  // A tab that loads before all of it is answered may never answer again.
  await Promise.all([
    frames.ready,
    session.send("Inspector.enable"),
    session.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
    session.send("Input.setInterceptDrags", { enabled: true }),
    session.send("WebAuthn.enable", { enableUI: false }),
    session.send("Runtime.runIfWaitingForDebugger"),
  ]);

  return {
    history,
    exit,
    loading,
    frames: frames.list,
    picked(value) {
      picker?.session.tell("Runtime.evaluate", {
        expression: `vantorPicked(${JSON.stringify(value)})`,
        contextId: picker.contextId,
      });
    },
    async downloading({ url, frameId }) {
      const known = await frames.list().catch(() => []);
      if (known.some((frame) => frame.id === frameId)) emit({ kind: "download", url });
    },
  };
}

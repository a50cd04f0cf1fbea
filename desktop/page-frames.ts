import type { BrowserConnection, BrowserSession } from "./browser-connection";
import type { FrameKey, FrameReport } from "./frame-reports";

/** A frame of another host: a process of its own, which nothing reaches that the page is told. */
export interface PageFrame {
  id: string;
  session: BrowserSession;
  /** The frame in the page itself that holds this one, or this one. */
  outerId: string;
  parent: PageFrame | undefined;
}

export interface PageFramesInput {
  connection: BrowserConnection;
  /** The page's. */
  session: BrowserSession;
  guardScript: string;
  /** Called while the frame still waits for its first script. */
  onAttached(frame: PageFrame): void;
  onDetached(frame: PageFrame): void;
  onReport(frame: PageFrame, report: FrameReport): void;
}

const WORLD = "vantor-guard";

/**
 * Gives the window's manners to frames of other hosts: left to itself, Ctrl+W in one of them would
 * close the window, and its shortcuts would not work there.
 */
export function guardPageFrames(input: PageFramesInput) {
  const { connection, session: page, guardScript } = input;

  function watch(session: BrowserSession, parent?: PageFrame) {
    const frames = new Map<string, PageFrame>();
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const id = targetInfo.targetId;
      const frame = {
        id,
        parent,
        session: connection.session(sessionId),
        outerId: parent?.outerId ?? id,
      };
      frames.set(sessionId, frame);
      setUp(frame);
    });
    session.on("Target.detachedFromTarget", ({ sessionId }) => {
      const frame = frames.get(sessionId);
      frames.delete(sessionId);
      connection.forget(sessionId);
      if (frame) input.onDetached(frame);
    });
    session.tell("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "iframe" }],
    });
  }

  /** Nothing of this may be waited for: the frame answers only when it runs. */
  function setUp(frame: PageFrame) {
    const { session } = frame;
    session.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name !== "vantorReport") return;
      const report: FrameReport = JSON.parse(payload);
      if (report.kind === "key" || report.kind === "press" || report.kind === "activity") {
        void repeatInPage(frame, report).catch(() => undefined);
      }
      input.onReport(frame, report);
    });
    // Else no report would arrive.
    session.tell("Runtime.enable");
    session.tell("Runtime.addBinding", { name: "vantorReport", executionContextName: WORLD });
    session.tell("Page.enable");
    session.tell("Page.addScriptToEvaluateOnNewDocument", {
      source: guardScript,
      worldName: WORLD,
      runImmediately: true,
    });
    input.onAttached(frame);
    watch(session, frame);
    session.tell("Runtime.runIfWaitingForDebugger");
  }

  /** On the frame's element, as if it had happened there: the page's own listeners do the rest. */
  async function repeatInPage(
    { outerId }: PageFrame,
    report: FrameKey | { kind: "press" | "activity" },
  ) {
    const { backendNodeId } = await page.send("DOM.getFrameOwner", { frameId: outerId });
    const { object } = await page.send("DOM.resolveNode", { backendNodeId });
    if (object.objectId === undefined) return;
    await page.send("Runtime.callFunctionOn", {
      objectId: object.objectId,
      functionDeclaration: REPEAT[report.kind],
      arguments: [{ value: { ...report, bubbles: true, cancelable: true, composed: true } }],
      userGesture: report.kind !== "activity",
    });
    page.tell("Runtime.releaseObject", { objectId: object.objectId });
  }

  watch(page);
}

const REPEAT = {
  key: `function (event) { this.dispatchEvent(new KeyboardEvent("keydown", event)); }`,
  press: `function (event) {
    this.dispatchEvent(new PointerEvent("pointerdown", event));
    this.dispatchEvent(new MouseEvent("click", event));
  }`,
  activity: `function (event) { this.dispatchEvent(new PointerEvent("pointermove", event)); }`,
};

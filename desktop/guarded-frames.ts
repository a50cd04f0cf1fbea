import type { BrowserConnection, BrowserSession } from "./browser-connection";
import { GUARD_WORLD } from "./embedded-views";

/** A frame in a process of its own, which nothing reaches that the page around it is told. */
export interface GuardedFrame {
  id: string;
  session: BrowserSession;
  /** The frame in the page itself that holds this one, or this one. */
  outerId: string;
  parent: GuardedFrame | undefined;
  /** The frame right around it, which may be one of the page's own. */
  parentFrameId: string | undefined;
}

interface GuardedFramesInput<Report> {
  connection: BrowserConnection;
  /** The page's. */
  session: BrowserSession;
  guardScript: string;
  /** Called while the frame still waits for its first script. */
  onAttached(frame: GuardedFrame): void;
  onDetached(frame: GuardedFrame): void;
  onReport(report: Report, from: GuardedFrame, contextId: number): void;
}

/**
 * Runs a script before every other one, in a world into which the page's have no way, also where
 * scripts are off. Its function `vantorReport` ends in `onReport`, with the context it ran in.
 */
export function guardSession<Report>(
  session: BrowserSession,
  source: string,
  onReport: (report: Report, contextId: number) => void,
) {
  session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    if (name === "vantorReport") onReport(JSON.parse(payload), executionContextId);
  });
  // Else no report would arrive.
  session.tell("Runtime.enable");
  session.tell("Runtime.addBinding", { name: "vantorReport", executionContextName: GUARD_WORLD });
  session.tell("Page.enable");
  session.tell("Page.addScriptToEvaluateOnNewDocument", {
    source,
    worldName: GUARD_WORLD,
    runImmediately: true,
  });
}

/** Puts the guard into the frames within a page that have processes of their own. */
export function guardFrames<Report>(input: GuardedFramesInput<Report>) {
  const { connection, guardScript } = input;

  function watch(session: BrowserSession, parent?: GuardedFrame) {
    const frames = new Map<string, GuardedFrame>();
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const { type, targetId: id, parentFrameId } = targetInfo;
      const attached = connection.session(sessionId);
      if (type !== "iframe") return attached.tell("Runtime.runIfWaitingForDebugger");
      const outerId = parent?.outerId ?? id;
      const frame = { id, parent, parentFrameId, outerId, session: attached };
      frames.set(sessionId, frame);
      // Nothing of this may be waited for: the frame answers only when it runs.
      guardSession<Report>(frame.session, guardScript, (report, contextId) =>
        input.onReport(report, frame, contextId),
      );
      input.onAttached(frame);
      watch(frame.session, frame);
      frame.session.tell("Runtime.runIfWaitingForDebugger");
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
      // Workers wait as frames do, also those that the filter keeps from us: nobody would start them.
      filter: [{ type: "iframe" }, { type: "worker" }, { type: "worklet" }],
    });
  }

  watch(input.session);
}

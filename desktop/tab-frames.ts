import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { BrowserConnection, BrowserSession } from "./browser-connection";
import type { ViewFrame } from "./embedded-views";
import { type GuardedFrame, guardFrames, guardSession } from "./guarded-frames";
import type { TabReport } from "./tab-reports";

interface TabFramesInput {
  connection: BrowserConnection;
  session: BrowserSession;
  guardScript: string;
  /** Called for the tab itself and for each frame with a process of its own, before its first script. */
  prepare(session: BrowserSession): Promise<unknown>;
  onReport(report: TabReport, session: BrowserSession, contextId: number): void;
}

export interface TabFrames {
  /** Settles when everything is in place. */
  ready: Promise<unknown>;
  list(): Promise<ViewFrame[]>;
}

/** For a frame of another site, which may be busy. */
const PATIENCE_MS = 5000;

/** Every frame of a web page, whichever process it runs in. */
export function createTabFrames(input: TabFramesInput): TabFrames {
  const { connection, session, guardScript, prepare, onReport } = input;
  const apart = new Set<GuardedFrame>();
  /** They have not answered in time, and nobody waits for them before they do. */
  const hanging = new WeakSet<GuardedFrame>();

  guardSession<TabReport>(session, guardScript, (report, contextId) =>
    onReport(report, session, contextId),
  );
  guardFrames<TabReport>({
    connection,
    session,
    guardScript,
    onAttached(frame) {
      apart.add(frame);
      prepare(frame.session).catch(() => undefined);
    },
    onDetached: (frame) => void apart.delete(frame),
    onReport: (report, frame, contextId) => onReport(report, frame.session, contextId),
  });
  const ready = prepare(session);

  async function framesOf(owner: BrowserSession): Promise<ViewFrame[]> {
    const { frameTree } = await owner.send("Page.getFrameTree");
    return withinTree(frameTree, owner);
  }

  /** One advertisement that hangs must not keep the whole page from agents. */
  async function framesWithin(frame: GuardedFrame): Promise<ViewFrame[]> {
    if (hanging.has(frame)) return [];
    const answer = framesOf(frame.session)
      // A frame that goes away meanwhile is missing.
      .catch(() => [])
      .finally(() => hanging.delete(frame));
    const found = await Promise.race([answer, wait(PATIENCE_MS, undefined, { ref: false })]);
    if (!found) hanging.add(frame);
    return found ?? [];
  }

  /** The browser lists a page's own frames alone: each of the others stands with its parent. */
  async function withinTree(
    { frame, childFrames = [] }: Protocol.Page.FrameTree,
    owner: BrowserSession,
  ): Promise<ViewFrame[]> {
    const others = [...apart].filter(({ parentFrameId }) => parentFrameId === frame.id);
    const within = await Promise.all([
      ...childFrames.map((child) => withinTree(child, owner)),
      ...others.map(framesWithin),
    ]);
    return [{ id: frame.id, send: owner.send }, ...within.flat()];
  }

  return { ready, list: () => framesOf(session) };
}

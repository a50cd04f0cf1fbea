import type { Protocol } from "devtools-protocol";
import type { BrowserConnection } from "./browser-connection";
import { type BrowserProcess, startBrowser } from "./browser-process";

/**
 * The application's own would not do: with its switched-off checks, any web site could reach servers
 * of this machine. Of several such arguments only the last counts.
 */
const ARGUMENTS = [
  "--auto-reject-capture",
  "--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup",
];

export interface AttachedTab {
  connection: BrowserConnection;
  sessionId: string;
  targetId: string;
}

export interface WebBrowser {
  /** An empty page in a window of its own, which waits for its first script. */
  openTab(): Promise<AttachedTab>;
  closeTab(tab: AttachedTab): void;
  /** Cookies of the last minutes are lost when it is ended in any other way. */
  dispose(): Promise<void>;
}

/** A second browser without a window, which runs while there are tabs. */
export function createWebBrowser(profile: string): WebBrowser {
  let running: Promise<BrowserProcess> | undefined;
  const awaited = new Map<string, (sessionId: string) => void>();
  const attached = new Map<string, string>();
  const open = new Set<string>();

  async function start(): Promise<BrowserProcess> {
    const browser = await startBrowser({
      profile,
      args: ARGUMENTS,
      preferences: {},
      headless: true,
    });
    const { connection, ended } = browser;
    void ended.then(() => {
      running = undefined;
      open.clear();
    });
    connection.browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) =>
      take(connection, sessionId, targetInfo),
    );
    connection.browser.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
      connection.forget(sessionId);
      if (targetId) attached.delete(targetId);
    });
    // Else a change of a page's title would go unheard.
    connection.browser.tell("Target.setDiscoverTargets", {
      discover: true,
      filter: [{ type: "page" }],
    });
    await connection.browser.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
    return browser;
  }

  function take(
    connection: BrowserConnection,
    sessionId: string,
    { type, targetId }: Protocol.Target.TargetInfo,
  ) {
    if (type !== "page")
      return connection.session(sessionId).tell("Runtime.runIfWaitingForDebugger");
    attached.set(targetId, sessionId);
    awaited.get(targetId)?.(sessionId);
  }

  function sessionOf(targetId: string): Promise<string> {
    const known = attached.get(targetId);
    if (known !== undefined) return Promise.resolve(known);
    return new Promise((resolve) => awaited.set(targetId, resolve));
  }

  async function end() {
    const browser = running;
    running = undefined;
    await browser?.then(
      ({ end }) => end(),
      () => undefined,
    );
  }

  return {
    async openTab() {
      running ??= start().catch((error) => {
        running = undefined;
        throw error;
      });
      const { connection } = await running;
      const { targetId } = await connection.browser.send("Target.createTarget", {
        url: "about:blank",
        newWindow: true,
      });
      open.add(targetId);
      const sessionId = await sessionOf(targetId);
      awaited.delete(targetId);
      return { connection, sessionId, targetId };
    },
    closeTab({ connection, targetId }) {
      connection.browser.tell("Target.closeTarget", { targetId });
      open.delete(targetId);
      if (open.size === 0) void end();
    },
    dispose: end,
  };
}

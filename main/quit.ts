import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { endThisProcessAfter } from "../base/process-guard";
import { queueRanDry } from "./core/global-queue";
import type { Services } from "./services";

/** Saves may be under way; a folder picker that holds the queue is cancelled first. */
const STEP_LIMIT_MS = 5000;
const LAST_READ_MS = 300;
/** More than all steps together may take. */
const QUIT_LIMIT_MS = 20_000;

export interface Quit {
  /**
   * For a user who asks: one page that says no ends the attempt, and nothing was touched. `lastStep`
   * comes after the last yes; when it fails, Vantor stays. Answers whether this has ended Vantor.
   */
  ifPagesAgree(lastStep?: () => Promise<void>): Promise<boolean>;
  /** For a signal, a closed last window or a dead browser: there is nobody left to ask. */
  now(reason: string): void;
  isUnderWay(): boolean;
  /** Whether the pages are being asked for this attempt: every window would close. */
  isAsking(attempt: string): boolean;
}

export function createQuit(later: () => Services): Quit {
  let quitting = false;
  let asking = "";

  async function now(reason: string) {
    if (quitting) return;
    quitting = true;
    endThisProcessAfter(QUIT_LIMIT_MS);
    console.log(`Vantor ends: ${reason}.`);
    const services = later();
    const { desktop } = services;
    const stopping = teardown(services).map(async (stop) => {
      try {
        await stop();
      } catch (error) {
        console.error("A service did not stop:", error);
      }
    });
    desktop.cancelDialogs();
    await inTime(queueRanDry(), ...stopping);
    // A browser that no longer answers is left to the process guard.
    await inTime(
      desktop.dispose().catch((error) => console.error("The window did not close:", error)),
    );
    // A closing window leaves the place where it stood.
    await inTime(queueRanDry());
    await exit();
  }

  return {
    async ifPagesAgree(lastStep) {
      const attempt = randomUUID();
      asking = attempt;
      // The second round is for what was typed in one window while another was asking.
      for (let round = 1; round <= 2; round += 1) {
        for (const window of later().desktop.windows()) {
          if (!(await window.mayClose(attempt))) return false;
        }
      }
      // The last window may be gone by now.
      if (quitting) return false;
      await lastStep?.();
      void now("the user quit");
      return true;
    },
    now: (reason) => void now(reason),
    isUnderWay: () => quitting,
    isAsking: (attempt) => attempt === asking,
  };
}

/** In this order; only what exists is stopped. What is still to be written is waited for. */
function teardown(services: Services): (() => void | Promise<void>)[] {
  return [
    () => services.idleLock.dispose(),
    () => services.requireGrantFsWatch.existing()?.dispose(),
    () => services.stopMemoryEngine(),
    () => services.hostedSync.stop(),
    () => services.teamRefresh.stop(),
    () => services.updateScheduler.stop(),
    () => services.requireAccount.existing()?.dispose(),
    () => services.requireAgentHost.existing()?.stopAll(),
    () => services.requireProjectAccess.existing()?.flush(),
    () => services.stopMcpServers(),
    () => services.requireBroker.existing()?.stop(),
    () => services.requireMemoryToolHost.existing()?.stop(),
    () => services.requireBrowserToolHost.existing()?.stop(),
    () => services.requireKeyring.existing()?.lock(),
    () => services.requireTerminals.existing()?.sessions.closeAll(),
    () => services.toolSlots.stopAll(),
    () => services.projectTasks.cancel(),
    () => services.languageServers.killAll(),
  ];
}

function inTime(...work: Promise<unknown>[]) {
  const limit = new Promise((resolve) => setTimeout(resolve, STEP_LIMIT_MS));
  return Promise.race([Promise.all(work), limit]);
}

/**
 * The system's own exit waits for every thread, and one that asks a dead disk may never come back:
 * until then this process would keep the next start out.
 */
async function exit() {
  const isReading = () => process.getActiveResourcesInfo().includes("FSReqPromise");
  if (isReading()) await wait(LAST_READ_MS);
  if (isReading()) process.kill(process.pid, "SIGKILL");
  process.exit();
}

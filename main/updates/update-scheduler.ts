/*
 * Plans checks as a chain of single timers: the next one is set only after the check before it has
 * ended.
 */
import { quietly } from "../../base/quietly";
import type { CheckOptions } from "./update-service";

const UPDATE_STARTUP_DELAY_MS = 8000;
const UPDATE_CHECK_INTERVAL_MS = 6 * 60 * 60_000;

export interface UpdateScheduler {
  start(): void;
  stop(): void;
}

/** Looks for updates soon after the start, then about every six hours: not everybody at once. */
export function createUpdateScheduler(
  check: (options: CheckOptions) => Promise<unknown>,
): UpdateScheduler {
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;

  function schedule(delayMs: number, startup: boolean) {
    timer = setTimeout(async () => {
      await quietly(() => check({ startup }));
      const share = 0.95 + Math.random() * 0.1;
      // A stop during a check finds a timer that has already fired, so only this flag ends the
      // chain.
      if (!isStopped) schedule(Math.round(UPDATE_CHECK_INTERVAL_MS * share), false);
    }, delayMs).unref();
  }

  return {
    start() {
      // `timer` stays set after it fired, so another start adds no second chain.
      if (!timer && !isStopped) schedule(UPDATE_STARTUP_DELAY_MS, true);
    },
    stop() {
      isStopped = true;
      clearTimeout(timer);
    },
  };
}

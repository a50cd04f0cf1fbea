/**
 * Runs a given refresh shortly after the start and then at an interval, both through one guarded
 * tick, so that two runs never overlap and an error becomes an answer.
 */
export type TeamRefreshOutcome = "skipped" | "refreshed" | "offline" | "expired" | "rejected";

const STARTUP_DELAY_MS = 2000;
const INTERVAL_MS = 10 * 60 * 1000;

export type TeamRefresh = ReturnType<typeof createTeamRefresh>;

/** Keeps the organisation's policy at most ten minutes old while the service can be reached. */
export function createTeamRefresh(refresh: () => Promise<TeamRefreshOutcome>) {
  let timers: NodeJS.Timeout[] = [];
  let isRunning = false;

  async function tick(): Promise<TeamRefreshOutcome | "busy" | "failed"> {
    if (isRunning) return "busy";
    isRunning = true;
    try {
      return await refresh();
    } catch {
      return "failed";
    } finally {
      isRunning = false;
    }
  }

  return {
    tick,
    start(): void {
      if (timers.length > 0) return;
      timers = [setTimeout(tick, STARTUP_DELAY_MS), setInterval(tick, INTERVAL_MS)];
      // Unreferenced timers don't keep the process alive.
      for (const timer of timers) timer.unref();
    },
    stop(): void {
      // In Node this clears the interval too. A refresh under way still runs to its end.
      timers.forEach(clearTimeout);
      timers = [];
    },
  };
}

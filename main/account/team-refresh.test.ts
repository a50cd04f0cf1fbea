/*
 * Drives the refresh timer with a fake clock and a stub that counts its calls, then ticks by hand
 * to see overlap and failure.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createTeamRefresh } from "./team-refresh";

test("refreshes soon after the start and every ten minutes, never twice at once", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const refresh = vi.fn(async () => "refreshed" as const);
  const team = createTeamRefresh(refresh);
  team.start();
  team.start();
  await vi.advanceTimersByTimeAsync(2000);
  expect(refresh).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  // One call came at 2 s; the interval adds those at 600 s and 1200 s, within the 1202 s gone by.
  expect(refresh).toHaveBeenCalledTimes(3);
  team.stop();
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  expect(refresh).toHaveBeenCalledTimes(3);

  expect(await Promise.all([team.tick(), team.tick()])).toEqual(["refreshed", "busy"]);
  refresh.mockRejectedValueOnce(new Error("Broken"));
  expect([await team.tick(), await team.tick()]).toEqual(["failed", "refreshed"]);
});

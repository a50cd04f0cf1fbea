/*
 * Runs turns on a fake clock against a stub agent to check when a lane stops its idle agent and
 * when it starts a successor.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { createAcpLanes } from "./acp-lanes";

test("an agent that has nothing to do for long makes room, and the next turn starts another", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const lanes = createAcpLanes<string>();
  const stop = vi.fn();
  const start = vi.fn(() => {
    // Stopping settles `ended`, which the lane awaits before the next start.
    const ended = new Promise<void>((resolve) => stop.mockImplementationOnce(resolve));
    return { turn: vi.fn(), isFit: async () => true, stop, ended };
  });
  const { signal } = new AbortController();
  const turn = { conversationId: "chat", signal } as ProviderTurn;
  const send = (minutes: number) =>
    lanes.inLane(turn, async (lane) => {
      await lane.agent("same", start, signal);
      await vi.advanceTimersByTimeAsync(minutes * 60_000);
      return "completed";
    });

  await send(45);
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  await send(45);
  // The first turn's idle timer, set at minute 45, would fire at minute 75, inside this second
  // turn, had its start not cleared it.
  expect(stop).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(31 * 60_000);
  expect(stop).toHaveBeenCalledOnce();
  await send(0);
  expect(start).toHaveBeenCalledTimes(2);
});

/*
 * Runs the hang watch against a page that does not answer, with a first question that fails and a
 * second that is answered with yes.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { BrowserSession } from "./browser-connection";
import { watchForHang } from "./hanging-page";

// Patience ends at once here, so the loop goes from one question to the next without real waiting.
vi.mock("node:timers/promises", () => ({ setTimeout: async () => undefined }));

test("asks again when the question could not be shown", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let endPage: (() => void) | undefined;
  // Stays pending until `giveUp` settles it, which ends the loop.
  const send = () => new Promise<void>((resolve) => (endPage = resolve));
  const giveUp = vi.fn(() => endPage?.());
  const watch = watchForHang({
    session: { send } as unknown as BrowserSession,
    askToGiveUp: vi.fn().mockRejectedValueOnce(new Error("No window")).mockResolvedValue(true),
    giveUp,
  });
  await vi.advanceTimersToNextTimerAsync();
  await vi.waitFor(() => expect(giveUp).toHaveBeenCalled(), 15_000);
  watch.stop();
});

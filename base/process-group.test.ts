/*
 * Runs a real shell whose background program outlives it, and checks with a mocked guard that the
 * group is released only once it is empty.
 */
import { once } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import { spawnInGroup } from "./process-group";
import { releaseProcessGroup } from "./process-guard";

vi.mock("./process-guard", () => ({
  guardPipe: () => undefined,
  guardProcessGroup: vi.fn(),
  releaseProcessGroup: vi.fn(),
}));

test.runIf(process.platform !== "win32")(
  "what a program leaves running is guarded until it ends, and no longer",
  async () => {
    // The group is looked at every five seconds; with a faked timer the next look comes on demand.
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    const child = spawnInGroup("sh", ["-c", "sleep 100 &"], { stdio: "ignore" });
    await once(child, "exit");
    vi.runOnlyPendingTimers();
    expect(releaseProcessGroup).not.toHaveBeenCalled();

    // The shell has gone, but its number still names the group in which sleep runs.
    process.kill(-(child.pid as number));
    await vi.waitFor(() => {
      vi.runOnlyPendingTimers();
      expect(releaseProcessGroup).toHaveBeenCalledExactlyOnceWith(child.pid);
    }, 10_000);
  },
);

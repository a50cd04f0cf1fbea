import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { claimSingleInstance } from "./single-instance";

test.skipIf(process.platform === "win32")(
  "another user who has taken the name keeps nobody from starting, nor from being found",
  async () => {
    const folder = temporaryFolder();
    const laterLaunch = vi.fn(() => true);
    const start = () => claimSingleInstance(folder, laterLaunch);
    // This process still runs as its own user, and so is a stranger to the one that it claims to be.
    const user = vi.spyOn(process, "getuid").mockReturnValue(12_345);
    onTestFinished(() => user.mockRestore());
    expect([await start(), await start()]).toEqual([true, true]);
    expect(laterLaunch).not.toHaveBeenCalled();
    user.mockRestore();
    expect(await start()).toBe(false);
    expect(laterLaunch).toHaveBeenCalledTimes(1);
  },
);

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

test.skipIf(process.platform === "win32")(
  "of two that start at once while another user has the name, one goes on",
  async () => {
    const folder = temporaryFolder();
    const start = () => claimSingleInstance(folder, () => true);
    expect([await start(), await start()]).toEqual([true, false]);
    const own = process.getuid?.() ?? 0;
    const user = vi.spyOn(process, "getuid");
    onTestFinished(() => user.mockRestore());
    // Both look for the same name, and take its holder for a stranger.
    for (const id of [own, own, 12_345, 12_345]) user.mockReturnValueOnce(id);
    expect((await Promise.all([start(), start()])).sort()).toEqual([false, true]);
  },
);

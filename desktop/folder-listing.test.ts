import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { stat, statfs } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { listFolder } from "./folder-listing";

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  const never = new Promise(() => undefined);
  return {
    ...real,
    statfs: vi.fn((disk: string) => (disk === "/proc" ? never : Promise.resolve())),
    // Whatever looks at the dead disk itself waits for ever.
    stat: vi.fn((path: string) => (/dead|^\/proc/.test(path) ? never : real.stat(path))),
  };
});

test.runIf(process.platform === "linux")(
  "a dead disk hides nothing but what lies on it",
  async () => {
    const folder = temporaryFolder();
    mkdirSync(join(folder, "folder"));
    writeFileSync(join(folder, "file"), "text");
    symlinkSync("folder", join(folder, "alive"));
    symlinkSync("/proc/self", join(folder, "dead"));
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());

    const root = listFolder("/");
    await vi.waitFor(() => expect(statfs).toHaveBeenCalledWith("/proc"), 15_000);
    // Thousands of looks at a slow disk would hold up the answers of all disks.
    expect(stat).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(3000);
    const proc = { name: "proc", directory: true };
    expect((await root).entries).toContainEqual(expect.objectContaining(proc));

    const { entries } = await listFolder(folder);
    expect(entries.map(({ name, directory }) => [name, directory])).toEqual([
      ["alive", true],
      ["folder", true],
      ["dead", false],
      ["file", false],
    ]);
  },
);

import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { listInside, resolveInside } from "./root-jail";

const never = new Promise(() => undefined);
const statfs = vi.hoisted(() => vi.fn());

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  return {
    ...real,
    statfs,
    // Whatever follows a link to the dead disk waits for ever.
    realpath: vi.fn((path: string) => (/dead/.test(path) ? never : real.realpath(path))),
  };
});

test.runIf(process.platform === "linux")(
  "links to a dead disk hold up neither their folder nor whoever follows them",
  async () => {
    statfs.mockImplementation((disk: string) => (disk === "/proc" ? never : Promise.resolve()));
    const root = temporaryFolder();
    mkdirSync(join(root, "folder"));
    writeFileSync(join(root, "file"), "");
    symlinkSync("folder", join(root, "alive"));
    symlinkSync("/proc/self", join(root, "dead"));
    symlinkSync("folder/../dead/fd", join(root, "dead-by-another"));
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());

    const listed = listInside(root, root);
    await vi.waitFor(() => expect(statfs).toHaveBeenCalledWith("/proc"), 15_000);
    await vi.advanceTimersByTimeAsync(3000);
    expect((await listed).map(({ name }) => name).sort()).toEqual(["alive", "file", "folder"]);
    await expect(resolveInside(root, "dead/status")).rejects.toThrow("does not answer");
    expect(await resolveInside(root, "alive/new")).toBe(join(root, "folder/new"));
  },
);

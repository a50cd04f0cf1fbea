import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFolderProbe, silentFoldersBelow } from "./folder-probe";

/** Every disk is dead here. */
const statfs = vi.hoisted(() => vi.fn(() => new Promise(() => undefined)));
const threads = vi.hoisted(() => ({ free: Promise.resolve() }));
vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  const readFile = (path: string) => threads.free.then(() => real.readFile(path, "utf8"));
  return { ...real, readFile, statfs };
});

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

test.runIf(process.platform === "linux")(
  "a dead disk holds up one question, whatever is asked about its folders",
  async () => {
    const looks: string[] = [];
    const probes = [1, 2, 3].map(() =>
      createFolderProbe(async (path) => void looks.push(path), 60_000),
    );
    const answers = probes.flatMap((probe) => [probe("/proc/a"), probe("/proc/b")]);
    const outcomes = Promise.allSettled(answers);
    await vi.waitFor(() => expect(statfs).toHaveBeenCalled(), 15_000);
    await vi.advanceTimersByTimeAsync(3000);
    expect((await outcomes).map(({ status }) => status)).toEqual(Array(6).fill("rejected"));
    expect(statfs.mock.calls).toEqual([["/proc"]]);
    expect(looks).toEqual([]);
  },
);

test("silent folders are found also when all threads were busy for long", async () => {
  threads.free = new Promise((free) => void setTimeout(free, 60_000));
  const silent = silentFoldersBelow("/no/disk");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await silent).toEqual(new Set());
});

test("time in which the program itself stood still is not the disk's", async () => {
  vi.useRealTimers();
  statfs.mockResolvedValueOnce({});
  const answer = createFolderProbe(async () => "there", 1000)("/no/disk");
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1100);
  expect(await answer).toBe("there");
});

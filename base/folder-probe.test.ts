import { expect, test, vi } from "vitest";
import { createFolderProbe } from "./folder-probe";

/** Every disk is dead here. */
const statfs = vi.hoisted(() => vi.fn(() => new Promise(() => undefined)));
vi.mock("node:fs/promises", async (original) => ({ ...(await original<object>()), statfs }));

test.runIf(process.platform === "linux")(
  "a dead disk holds up one question, whatever is asked about its folders",
  async () => {
    const looks: string[] = [];
    const probes = [1, 2, 3].map(() =>
      createFolderProbe(async (path) => void looks.push(path), 100),
    );
    const answers = probes.flatMap((probe) => [probe("/proc/a"), probe("/proc/b")]);
    const outcomes = await Promise.allSettled(answers);
    expect(outcomes.map(({ status }) => status)).toEqual(Array(6).fill("rejected"));
    expect(statfs.mock.calls).toEqual([["/proc"]]);
    expect(looks).toEqual([]);
  },
);

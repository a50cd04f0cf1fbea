import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { claimSingleInstance } from "./single-instance";

/** Then the name from before an update and that of now are one, and its holder is asked twice. */
const hasOneName = process.platform !== "linux" || process.version < "v22";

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
    const asked = hasOneName ? [12_345, 12_345, 12_345, 12_345] : [12_345, 12_345];
    for (const id of [own, own, ...asked]) user.mockReturnValueOnce(id);
    expect((await Promise.all([start(), start()])).sort()).toEqual([false, true]);
  },
);

test.skipIf(process.platform !== "linux")(
  "of those that wait for a Vantor to end one goes on, though a thread of it hangs at a dead disk",
  async () => {
    const folder = temporaryFolder();
    const owner = createHash("sha256").update(`${process.getuid?.()}:${folder}`).digest("hex");
    // Soon after it was asked only the thread that runs this ends, as when another one can't.
    const program = `
      const name = "\\0vantor-${owner.slice(0, 24)}".padEnd(108, "\\0");
      const exit = { x64: 60, arm64: 93 }[process.arch];
      const end = () => require("koffi").load(null).func("long syscall(long, long)")(exit, 0);
      const answer = (socket) => socket.write("ending", () => setTimeout(end, 300));
      require("net").createServer(answer).listen(name, () => console.log("listens"));`;
    const child = spawn(process.execPath, ["-e", program], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    onTestFinished(() => void child.kill("SIGKILL"));
    await once(child.stdout, "data");
    const start = () => claimSingleInstance(folder, () => true);
    expect((await Promise.all([start(), start(), start()])).sort()).toEqual([false, false, true]);
    expect(readFileSync(`/proc/${child.pid}/stat`, "utf8")).toMatch(/^\d+ \(.*\) Z/);
    expect(await start()).toBe(false);
  },
);

test.skipIf(hasOneName)(
  "a Vantor that runs since before an update is found by the name that it has",
  async () => {
    const folder = temporaryFolder();
    const owner = createHash("sha256").update(`${process.getuid?.()}:${folder}`).digest("hex");
    const server = createServer((socket) => socket.end("here"));
    onTestFinished(() => void server.close());
    await new Promise<void>((done) => server.listen(`\0vantor-${owner.slice(0, 24)}`, done));
    expect(await claimSingleInstance(folder, () => true)).toBe(false);
  },
);

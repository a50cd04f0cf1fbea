import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { mkdirSync, symlinkSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { expect, onTestFinished, test, vi } from "vitest";
import { writePrivateFileAtomic } from "../base/atomic-file";
import { spawnInGroup } from "../base/process-group";
import { temporaryFolder } from "../test/temporary-folder";
import { startBrowser, windowPreferences } from "./browser-process";

vi.mock(import("../base/atomic-file"), { spy: true });
vi.mock(import("../base/process-group"), { spy: true });

test("on a full disk the window opens in its old colours, but never offers to store a passphrase", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const profile = temporaryFolder();
  const start = async (theme: "light" | "dark") => {
    const preferences = windowPreferences(theme);
    await (await startBrowser({ profile, args: [], preferences, headless: true })).end();
  };
  const fillDisk = () =>
    vi.mocked(writePrivateFileAtomic).mockRejectedValueOnce(new Error("The disk is full"));
  fillDisk();
  await expect(start("light")).rejects.toThrow("The disk is full");
  await start("light");
  fillDisk();
  await start("dark");
});

test("what pages store is kept below an accented name, also where no language is set", async () => {
  vi.stubEnv("LC_ALL", "C");
  onTestFinished(() => void vi.unstubAllEnvs());
  const profile = join(temporaryFolder(), "Zoë");
  const run = async (expression: string) => {
    const browser = await startBrowser({ profile, args: [], preferences: {}, headless: true });
    const { connection } = browser;
    const { targetId } = await connection.browser.send("Target.createTarget", { url: "file:///" });
    const target = { targetId, flatten: true };
    const { sessionId } = await connection.browser.send("Target.attachToTarget", target);
    const page = connection.session(sessionId);
    const evaluate = async (expression: string) =>
      (await page.send("Runtime.evaluate", { expression })).result.value;
    // The empty page before it stores nothing.
    await expect.poll(() => evaluate("location.protocol")).toBe("file:");
    const value = await evaluate(expression);
    await browser.end();
    return value;
  };
  await run("localStorage.word = 'kept'");
  expect(await run("localStorage.word")).toBe("kept");
});

test("starts also with a temporary folder whose path is too long for the browser's socket", async () => {
  const profile = temporaryFolder();
  const folder = join(temporaryFolder(), "x".repeat(100));
  mkdirSync(folder);
  vi.stubEnv("TMPDIR", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const browser = await startBrowser({ profile, args: [], preferences: {}, headless: true });
  await browser.connection.browser.send("Browser.getVersion");
  await browser.end();
});

test.runIf(process.platform === "linux").each([
  { answer: "ACK", starts: 0 },
  { answer: "SHUTDOWN", starts: 1 },
  { answer: "", starts: 1 },
])(
  "a running browser that answers $answer to a request for a window needs $starts further starts",
  async ({ answer, starts }) => {
    // One without a display opens no such window, so this stands in for it.
    const stdio = [null, null, null, new PassThrough(), new PassThrough()];
    const child = Object.assign(new EventEmitter(), { stdio }) as unknown as ChildProcess;
    vi.mocked(spawnInGroup).mockReset().mockReturnValue(child);
    onTestFinished(() => void vi.mocked(spawnInGroup).mockReset());
    const profile = temporaryFolder();
    let heard = "";
    const server = createServer({ allowHalfOpen: true }, (client) => {
      client.on("data", (request) => {
        heard = String(request);
        if (answer) client.end(answer);
      });
    }).listen(join(profile, "socket"));
    onTestFinished(() => void server.close());
    symlinkSync(join(profile, "socket"), join(profile, "SingletonSocket"));

    const browser = await startBrowser({ profile, args: [], preferences: {}, headless: false });
    await browser.requestAppWindow("https://vantor.internal/");
    const words = heard.split("\0");
    expect(words[0]).toBe("START");
    expect(words).toContain("--app=https://vantor.internal/");
    expect(spawnInGroup).toHaveBeenCalledTimes(1 + starts);
  },
);

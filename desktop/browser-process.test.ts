import { expect, test, vi } from "vitest";
import { writePrivateFileAtomic } from "../base/atomic-file";
import { temporaryFolder } from "../test/temporary-folder";
import { startBrowser, windowPreferences } from "./browser-process";

vi.mock(import("../base/atomic-file"), { spy: true });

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

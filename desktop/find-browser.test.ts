import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../test/temporary-folder";
import { findBrowser } from "./find-browser";

test.runIf(process.platform !== "win32")("takes no browser from the current folder", () => {
  const [current, installed] = [temporaryFolder(), temporaryFolder()];
  for (const folder of [current, installed]) {
    writeFileSync(join(folder, "chromium"), "", { mode: 0o755 });
  }
  const before = process.cwd();
  process.chdir(current);
  vi.stubEnv("PATH", `:${installed}`);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    process.chdir(before);
  });
  expect(findBrowser()).toBe(join(installed, "chromium"));
});

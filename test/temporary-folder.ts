import { mkdtempSync, realpathSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { onTestFinished, TestRunner } from "vitest";

/**
 * A folder for the running test alone, without links in its path; gone when the test ends.
 * With `afterAll` it is there for all tests of the file. A bench removes its folders itself.
 */
export function temporaryFolder(
  whenDone: (remove: () => Promise<void>) => void = TestRunner.getCurrentTest()
    ? onTestFinished
    : () => undefined,
): string {
  // Short, since the paths of local sockets may not be longer than 103 characters.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "v-")));
  whenDone(() => remove(folder));
  return folder;
}

/** Programs that a test has stopped may still write there for a moment. */
async function remove(folder: string): Promise<void> {
  const removed = () => rm(folder, { recursive: true, force: true });
  for (let tries = 1; tries <= 20; tries += 1) {
    try {
      return await removed();
    } catch {
      await wait(250);
    }
  }
  await removed();
}

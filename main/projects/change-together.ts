import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { readTextIfPresent, writeAtomicFile } from "../../base/atomic-file";
import { isPlainObject } from "../../common/checks";

const RETRY_MS = 5000;

/**
 * Changes several files of a folder or none of them. What they hold now is written to one more file
 * first, which goes when the change is complete: a start that finds it undoes what was half done.
 */
export function createCommonChange(folder: string, names: readonly string[], undoName: string) {
  const undoPath = join(folder, undoName);
  /** What the files held before a change that failed, until all of it is there again. */
  let unfinished: Record<string, unknown> | undefined;
  let retry: NodeJS.Timeout | undefined;

  /** By file name; null for a file that is not there. */
  async function contents(): Promise<Record<string, string | null>> {
    const texts = names.map((name) => readTextIfPresent(join(folder, name)));
    const found = await Promise.all(texts);
    return Object.fromEntries(names.map((name, at) => [name, found[at] ?? null]));
  }

  /**
   * Synchronous, so that at a start nobody reads the files before. False when a file stays as it is.
   * Files that are put back leave the record: they may change again before the next try.
   */
  function restore(before: Record<string, unknown>): boolean {
    let isComplete = true;
    for (const name of names) {
      const path = join(folder, name);
      const text = before[name];
      try {
        if (typeof text === "string") {
          writeFileSync(`${path}.tmp`, text, { flush: true });
          renameSync(`${path}.tmp`, path);
        } else if (text === null) {
          rmSync(path, { force: true });
        }
        delete before[name];
      } catch (error) {
        isComplete = false;
        console.warn(`${path} could not be put back:`, error);
      }
    }
    if (isComplete) rmSync(undoPath, { force: true });
    return isComplete;
  }

  /** On a full disk it takes until there is room again, or until the next start. */
  function finishUndo() {
    clearTimeout(retry);
    if (unfinished && restore(unfinished)) unfinished = undefined;
    if (unfinished) retry = setTimeout(finishUndo, RETRY_MS).unref();
  }

  return {
    async change(task: () => Promise<void>): Promise<void> {
      finishUndo();
      if (unfinished) throw new Error("An earlier change is still to be undone");
      const before = await contents();
      await writeAtomicFile(undoPath, JSON.stringify(before), { soleWriter: true });
      try {
        await task();
        await rm(undoPath);
      } catch (error) {
        unfinished = before;
        finishUndo();
        throw error;
      }
    },
    /** To be called before anybody reads the files. */
    undoHalfDone(): void {
      try {
        const before: unknown = JSON.parse(readFileSync(undoPath, "utf8"));
        if (!isPlainObject(before)) return;
        // Left to the next start, it would take back what the user has changed by then.
        unfinished = before;
        finishUndo();
      } catch {
        // Nothing was half done, or the disk can only be read: the application starts all the same.
      }
    },
  };
}

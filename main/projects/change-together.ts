import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { readTextIfPresent, writeAtomicFile } from "../../base/atomic-file";
import { isPlainObject } from "../../common/checks";

/**
 * Changes several files of a folder or none of them. What they hold now is written to one more file
 * first, which goes when the change is complete: a start that finds it undoes what was half done.
 */
export function createCommonChange(folder: string, names: readonly string[], undoName: string) {
  const undoPath = join(folder, undoName);

  /** By file name; null for a file that is not there. */
  async function contents(): Promise<Record<string, string | null>> {
    const texts = names.map((name) => readTextIfPresent(join(folder, name)));
    const found = await Promise.all(texts);
    return Object.fromEntries(names.map((name, at) => [name, found[at] ?? null]));
  }

  /** Synchronous, so that at a start nobody reads the files before. */
  function restore(before: Record<string, unknown>) {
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
      } catch (error) {
        console.warn(`${path} could not be put back:`, error);
      }
    }
    rmSync(undoPath, { force: true });
  }

  return {
    async change(task: () => Promise<void>): Promise<void> {
      const before = await contents();
      await writeAtomicFile(undoPath, JSON.stringify(before), { soleWriter: true });
      try {
        await task();
        await rm(undoPath);
      } catch (error) {
        restore(before);
        throw error;
      }
    },
    /** To be called before anybody reads the files. */
    undoHalfDone(): void {
      try {
        const before: unknown = JSON.parse(readFileSync(undoPath, "utf8"));
        if (isPlainObject(before)) restore(before);
      } catch {
        // Nothing was half done, or the disk can only be read: the application starts all the same.
      }
    },
  };
}

import { link, lstat, open, rename, unlink } from "node:fs/promises";
import { isMissing } from "../projects/root-jail";

/**
 * Gives a file another name. One that somebody else takes at the last moment stays theirs. When this
 * process is killed in between, the file has both names, and the next try finishes it.
 */
export async function moveWithoutOverwrite(from: string, to: string): Promise<void> {
  try {
    await link(from, to);
  } catch (error) {
    const isTaken = (error as NodeJS.ErrnoException).code === "EEXIST";
    if (isTaken && !(await haveBothNames(from, to))) throw error;
    if (!isTaken) return moveWithoutLinks(from, to);
  }
  await unlink(from).catch(async (error) => {
    if (isMissing(error)) return;
    await unlink(to).catch(() => undefined);
    throw error;
  });
}

/** One name that is spelled in two ways doesn't count: without it the file would be gone. */
async function haveBothNames(from: string, to: string): Promise<boolean> {
  const [one, other] = await Promise.all([from, to].map((path) => lstat(path, { bigint: true })));
  return one?.dev === other?.dev && one?.ino === other?.ino && (one?.nlink ?? 0n) > 1n;
}

/** For disks that give a file only one name. */
async function moveWithoutLinks(from: string, to: string) {
  await (await open(to, "wx")).close();
  await rename(from, to).catch(async (error) => {
    await unlink(to).catch(() => undefined);
    throw error;
  });
}

import { link, open, rename, unlink } from "node:fs/promises";

/** Gives a file another name. One that somebody else takes at the last moment stays theirs. */
export async function moveWithoutOverwrite(from: string, to: string): Promise<void> {
  try {
    await link(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") throw error;
    await moveWithoutLinks(from, to);
    return;
  }
  await unlink(from).catch(async (error) => {
    await unlink(to).catch(() => undefined);
    throw error;
  });
}

/** For disks that give a file only one name. */
async function moveWithoutLinks(from: string, to: string) {
  await (await open(to, "wx")).close();
  await rename(from, to).catch(async (error) => {
    await unlink(to).catch(() => undefined);
    throw error;
  });
}

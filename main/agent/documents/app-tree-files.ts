import type { Dirent } from "node:fs";
import { constants } from "node:fs";
import { copyFile, link, lstat, mkdir, readdir, readFile, rm, rmdir } from "node:fs/promises";
import { dirname, extname, join } from "node:path";
import { isLeftTemporary, temporaryPathFor, writeAtomicFile } from "../../../base/atomic-file";
import { atPinnedPath, inPinnedFolder, READ_PLAIN_FILE } from "../../../base/pinned-folder";

/*
 * Agents may write into the folders that are worked on here. A link in the place of a folder or file
 * would let Vantor move, change or hand out any other file of the user, so none is followed.
 */

/** Every regular file below a folder. Links are not followed, and what can't be read is left out. */
export async function listFiles(folder: string): Promise<string[]> {
  const entries = await entriesOf(folder);
  const found = await Promise.all(
    entries.map(async (entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return listFiles(path);
      return entry.isFile() ? [path] : [];
    }),
  );
  return found.flat();
}

async function entriesOf(folder: string): Promise<Dirent[]> {
  return inPinnedFolder(folder, (pinned) => readdir(pinned, { withFileTypes: true })).catch(
    () => [],
  );
}

/** The Markdown files that lie directly in a folder. */
export async function listMarkdown(folder: string): Promise<string[]> {
  const files = (await entriesOf(folder)).filter((entry) => entry.isFile());
  return files
    .map(({ name }) => join(folder, name))
    .filter((path) => extname(path).toLowerCase() === ".md");
}

export async function readDocument(path: string): Promise<string> {
  return (await readBytes(path)).toString();
}

function readBytes(path: string): Promise<Buffer> {
  return atPinnedPath(path, (pinned) => readFile(pinned, READ_PLAIN_FILE));
}

export async function writeDocument(path: string, text: string): Promise<void> {
  await makeFolder(dirname(path));
  await atPinnedPath(path, (pinned) => writeAtomicFile(pinned, text));
}

/** Written whole before it gets its name. Agents use the same folder: nothing of theirs is replaced. */
export async function addFile(path: string, body: string | Uint8Array): Promise<void> {
  const whole = temporaryPathFor(join(dirname(path), "new"));
  try {
    await writeAtomicFile(whole, body);
    await link(whole, path).catch((error) => {
      if (error.code === "EEXIST") throw error;
      // A disk without hard links.
      return copyFile(whole, path, constants.COPYFILE_EXCL);
    });
  } finally {
    await rm(whole, { force: true });
  }
}

export function removeDocument(path: string): Promise<void> {
  return atPinnedPath(path, (pinned) => rm(pinned));
}

export async function sameBytes(one: string, other: string): Promise<boolean> {
  try {
    const [first, second] = await Promise.all([lstat(one), lstat(other)]);
    if (first.size !== second.size) return false;
    const [left, right] = await Promise.all([readBytes(one), readBytes(other)]);
    return left.equals(right);
  } catch {
    return false;
  }
}

/** What can't be looked at counts as there: else it would be written anew, without what it held. */
export async function exists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    ({ code }: NodeJS.ErrnoException) => code !== "ENOENT" && code !== "ENOTDIR",
  );
}

export async function isDirectory(path: string): Promise<boolean> {
  return lstat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
}

/** With those above it, and never where a link in the place of one of them leads. */
export async function makeFolder(path: string): Promise<void> {
  const make = () => atPinnedPath(path, (pinned) => mkdir(pinned));
  const unlessThere = (error: NodeJS.ErrnoException) => {
    if (error.code !== "EEXIST") throw error;
  };
  try {
    await make().catch(unlessThere);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    await makeFolder(dirname(path));
    await make().catch(unlessThere);
  }
}

/** The path itself when it is free, else with a number before its ending. */
export async function uniqueDestination(
  path: string,
  isTaken: (path: string) => Promise<boolean> = exists,
): Promise<string> {
  const ending = extname(path);
  const stem = path.slice(0, path.length - ending.length);
  for (let number = 1; number < 10_000; number += 1) {
    const candidate = number === 1 ? path : `${stem}-${number}${ending}`;
    if (!(await isTaken(candidate))) return candidate;
  }
  return `${stem}-${Date.now()}${ending}`;
}

/**
 * Never replaces anything: agents may write into the same folders meanwhile. A file that can't be
 * taken away from where it is gets no second copy, or each try would add one.
 */
export async function moveFile(from: string, to: string): Promise<void> {
  await makeFolder(dirname(to));
  await atPinnedPath(from, (source) => atPinnedPath(to, (target) => movePinned(source, target)));
}

async function movePinned(from: string, to: string): Promise<void> {
  try {
    await link(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") throw error;
    // Another disk, or one without hard links.
    await addFile(to, await readFile(from, READ_PLAIN_FILE));
  }
  try {
    await rm(from);
  } catch (error) {
    await rm(to);
    throw error;
  }
}

/** Removes what writes of an earlier run have left, which was killed in the middle of them. */
export async function removeLeftTemporaries(
  folder: string,
  foldersBelow: readonly string[],
): Promise<void> {
  const own = (await entriesOf(folder)).filter((entry) => entry.isFile());
  const below = await Promise.all(foldersBelow.map(listFiles));
  const files = [...own.map(({ name }) => join(folder, name)), ...below.flat()];
  await Promise.allSettled(files.filter(isLeftTemporary).map(removeDocument));
}

/** Removes what is empty, from the bottom up, the folder itself last. */
export async function removeEmptyDirs(folder: string): Promise<void> {
  for (const entry of await entriesOf(folder)) {
    if (entry.isDirectory()) await removeEmptyDirs(join(folder, entry.name));
  }
  await rmdir(folder).catch(() => undefined);
}

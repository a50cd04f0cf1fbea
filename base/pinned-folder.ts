import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  openSync,
  readFileSync,
  readlinkSync,
  realpathSync,
} from "node:fs";
import { open, readlink, realpath, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

/** Linux names an open folder by a path that leads to it wherever it is moved. */
const OPEN_FILES = "/proc/self/fd";
const canPin = existsSync(OPEN_FILES);

/** Opens a folder only to name it, which takes no right to read it. Node has no name for this. */
const O_PATH = 0o10000000;

/**
 * Hands over a path to the folder that stands at this real path now. Whoever works in a project
 * can swap its folders for links at any moment, also between a check and what follows it; through
 * the path that is handed over nothing leads elsewhere.
 */
export async function inPinnedFolder<T>(
  folder: string,
  task: (folder: string) => Promise<T>,
): Promise<T> {
  if (!canPin) {
    requireSame(await realpath(folder), folder);
    if (!(await stat(folder)).isDirectory()) throw rejected();
    return task(folder);
  }
  const handle = await open(folder, O_PATH | constants.O_DIRECTORY).catch((error) => {
    throw error.code === "ENOTDIR" ? rejected() : error;
  });
  try {
    const pinned = `${OPEN_FILES}/${handle.fd}`;
    requireSame(await readlink(pinned), folder);
    return await task(pinned);
  } finally {
    await handle.close();
  }
}

/** Runs the task on an entry, which may be missing, of a folder that can't be swapped meanwhile. */
export function atPinnedPath<T>(path: string, task: (path: string) => Promise<T>): Promise<T> {
  return inPinnedFolder(dirname(path), (folder) => task(join(folder, basename(path))));
}

/**
 * For reading what was a plain file a moment ago: it may have become a link, or a pipe that nobody
 * writes to, which would be waited for. Windows has neither flag.
 */
export const READ_PLAIN_FILE = {
  flag: constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0),
};

/**
 * The bytes of the plain file that stands at this real path now. Nothing for one that is larger than
 * allowed or can't be read, and for anything that a link leads to by now.
 */
export function readRealFileSync(path: string, maxBytes: number): Buffer | undefined {
  let file: number | undefined;
  try {
    file = openSync(path, READ_PLAIN_FILE.flag);
    requireSame(canPin ? readlinkSync(`${OPEN_FILES}/${file}`) : realpathSync(path), path);
    const stats = fstatSync(file);
    return stats.isFile() && stats.size <= maxBytes ? readFileSync(file) : undefined;
  } catch {
    return undefined;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

/** Some disks answer in the letter case that a name was created with. */
function requireSame(reached: string, expected: string) {
  if (reached.toLowerCase() !== expected.toLowerCase()) throw rejected();
}

function rejected() {
  return new Error("Rejected path");
}

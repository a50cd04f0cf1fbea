import {
  chmodSync,
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import {
  PRIVATE_DIRECTORY_MODE,
  PRIVATE_FILE_MODE,
  temporaryPathFor,
} from "../../base/atomic-file";

/*
 * Transcripts are written while a shell speaks, so everything here waits for the disk: no two writes
 * can overtake each other, and what was said is there even when Vantor is killed right after.
 * Links are never followed: whoever could put one here could lead a transcript anywhere. Nor is a
 * pipe waited for, which would stop all of Vantor.
 */

/** Windows has neither flag. */
const NO_LINK_NOR_WAIT = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

export function requireFolder(path: string): void {
  if (!lstatSync(path).isDirectory()) throw new Error("unsafe transcript directory");
}

export function ensureFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  requireFolder(path);
  chmodSync(path, PRIVATE_DIRECTORY_MODE);
}

function openStoredFile(path: string, flags: number): number {
  const file = openSync(path, flags | NO_LINK_NOR_WAIT, PRIVATE_FILE_MODE);
  if (fstatSync(file).isFile()) return file;
  closeSync(file);
  throw new Error("unsafe transcript file");
}

export function readStoredFile(path: string): Buffer {
  const file = openStoredFile(path, constants.O_RDONLY);
  try {
    return readFileSync(file);
  } finally {
    closeSync(file);
  }
}

export function sizeOfStoredFile(path: string): number {
  const found = lstatSync(path);
  return found.isFile() ? found.size : 0;
}

/** Adds lines to a file, which stays open in between: a busy shell brings hundreds in a second. */
export function createLineWriter(path: string, makeFolder: () => void) {
  let file: number | undefined;

  function open(): number {
    makeFolder();
    const opened = openStoredFile(path, constants.O_RDWR | constants.O_CREAT | constants.O_APPEND);
    file = opened;
    fchmodSync(opened, PRIVATE_FILE_MODE);
    const { size } = fstatSync(opened);
    const last = Buffer.from("\n");
    if (size > 0) readSync(opened, last, 0, 1, size - 1);
    // A line that was torn by a crash or a full disk would take the next one along.
    if (last.toString() !== "\n") writeFileSync(opened, "\n");
    return opened;
  }

  function stop() {
    if (file !== undefined) closeSync(file);
    file = undefined;
  }

  return {
    stop,
    /** Answers the file's new size. */
    append(line: string): number {
      // Another file may have taken its place, or none.
      if (file !== undefined && fstatSync(file).nlink === 0) stop();
      try {
        const target = file ?? open();
        const bytes = Buffer.from(`${line}\n`);
        const { size } = fstatSync(target);
        writeFileSync(target, bytes);
        return size + bytes.length;
      } catch (error) {
        // A full disk fails every line: each would leave another file open.
        stop();
        throw error;
      }
    },
  };
}

/** Readers see the old or the new content, never a part of it. */
export function replaceStoredFile(path: string, data: string | Uint8Array): void {
  const temporary = temporaryPathFor(path);
  try {
    writeFileSync(temporary, data, { flag: "wx", mode: PRIVATE_FILE_MODE });
    renameSync(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}
